import type { IExecutionContext } from '../../host/exec/index.ts'

/** Whether a file belongs to the repository around the folder: what is written into it shows as somebody's change. */
export async function isTracked(ctx: IExecutionContext, folder: string, path: string): Promise<boolean> {
  return ctx.exec('git', ['-C', folder, 'ls-files', '--error-unmatch', '--', path]).then(
    () => true,
    () => false,
  )
}
