export { openFileInBrowser } from './open-file-in-browser.ts'
export { renameFile } from './rename-file.ts'
export { showGone, showMade } from './show-changes.ts'
export { typedPath } from './typed-path.ts'
