export { GIT_EXECUTABLE } from './git-executable.ts'
export {
  carefulGitVariables,
  MISSING_FOLDER,
  READING_GIT_OPTIONS,
  readFilters,
  withoutHooks,
  type ContextPlace,
} from './git-options.ts'
export { GitHubAuthExecutionContext } from './github-auth.ts'
export { LocalExecutionContext } from './local.ts'
export { resolveRemoteHome } from './remote-home.ts'
export { resolveCommandPath, resolveCommandPaths, withoutRelativeFolders } from './resolve-command-path.ts'
export { SshExecutionContext } from './ssh.ts'
export { ExecError, type ExecOptions, type ExecResult, type IExecutionContext } from './types.ts'
export { isShellLine, shellLineArgs, windowsCommandLine } from './windows-command-line.ts'
export {
  findWindowsProgram,
  isBatchFile,
  startBatchFile,
  USUAL_PATHEXT,
  type WindowsMachine,
} from './windows-program.ts'
