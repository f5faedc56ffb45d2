import type { IExecutionContext } from '../../host/exec/index.ts'

/** Whether git tracks the file, so that writing to it would show up as a change. */
export async function isTracked(ctx: IExecutionContext, folder: string, path: string): Promise<boolean> {
  return ctx.exec('git', ['-C', folder, 'ls-files', '--error-unmatch', '--', path]).then(
    () => true,
    () => false,
  )
}
