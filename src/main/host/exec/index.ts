export { GIT_EXECUTABLE } from './git-executable.ts'
export { LocalExecutionContext } from './local.ts'
export { resolveRemoteHome } from './remote-home.ts'
export { ExecError, type ExecOptions, type ExecResult, type IExecutionContext } from './types.ts'
