export { Page, PageHeader, PageTab, PageTabs } from './page.tsx'
