export { getFileKind, isBinaryForDiff, isImageForDiff, type FileKind } from './file-kind.ts'
export { getMonacoLanguageId } from './languages.ts'
export { bufferUriOf, buildMonacoModelPath, toDiskUri, toGitUri, workspaceModelRoot } from './model-uris.ts'
