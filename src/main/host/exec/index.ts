export { ExecError, type ExecOptions, type ExecResult, type IExecutionContext } from './types.ts'
