export { FirstPage } from './first-page.tsx'
