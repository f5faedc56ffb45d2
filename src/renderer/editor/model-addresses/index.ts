export { getFileKind, type FileKind } from './file-kind.ts'
export { buildMonacoModelPath, gitRefToString, toDiskUri, toGitUri, workspaceModelRoot } from './model-uris.ts'
