export { Page, PageHeader, PageTabs } from './page.tsx'
