import { expect, test, vi } from 'vitest'

import type { IExecutionContext } from '../../host/exec/index.ts'
import { isShellBusy } from './shell-activity.ts'

/** On macOS, everything after the first "=" of an option is the title of its column. */
function psOnMac(values: Record<string, string>) {
  return async (_: string, args: string[] = []) => {
    const columns = args.flatMap((arg, index) => (args[index - 1] === '-o' ? [/^(\w+)=(.*)$/.exec(arg) ?? []] : []))
    const titles = columns.map(([, , title]) => title).join(' ')
    const row = columns.map(([, name = '']) => values[name]).join(' ')
    return { stdout: titles.trim() === '' ? `${row}\n` : `${titles}\n${row}\n`, stderr: '' }
  }
}

test.each([
  ['a waiting shell', '70', false],
  ['a shell that runs a program', '71', true],
])('%s is recognised on a Mac too', async (_, tpgid, isBusy) => {
  const ctx = { exec: vi.fn(psOnMac({ pgid: '70', tpgid })) } as unknown as IExecutionContext
  expect(await isShellBusy(ctx, 70)).toBe(isBusy)
})
