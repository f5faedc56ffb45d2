export { GitHubMark } from './github-mark.tsx'
export { getIconMarkup, getIconUrl } from './images.ts'
