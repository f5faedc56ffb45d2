export { editorBufferController } from './controller.ts'
export { editorBufferService } from './editor-buffer-service.ts'
