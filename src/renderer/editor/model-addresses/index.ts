export { getFileKind, type FileKind } from './file-kind.ts'
export { buildMonacoModelPath, toDiskUri, toGitUri, workspaceModelRoot } from './model-uris.ts'
