export { GitHubMark } from './github-mark.tsx'
export { GoogleMark } from './google-mark.tsx'
export { getIconMarkup, getIconUrl } from './images.ts'
export { YouTubeMark } from './youtube-mark.tsx'
