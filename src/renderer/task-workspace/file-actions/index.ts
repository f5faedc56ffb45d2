export { openFileInBrowser } from './open-file-in-browser.ts'
export { renameFile } from './rename-file.ts'
