export { FileEditor } from './file-editor.tsx'
