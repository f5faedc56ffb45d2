export { getIconMarkup, getIconUrl } from './images.ts'
