// `npm run hands -- SEED STEPS`: plays a hasty person in the real window, who goes quickly from place to place and types a
// word after each step. Then it looks where each letter went: to the agent, shell, file or field where a person would
// expect it, or elsewhere. Use it after changes of the keyboard. 100 steps take about two minutes.
//
// Prints each word that went astray, with the steps and the keys that led there, and ends with 1 if there is one. A seed
// repeats its steps, but what goes wrong also depends on how quick the machine is. `SLOW=4` slows the window down, and
// `DO="reload findTask"` only does these actions of `tests/hands/actions.ts`, one after the other.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const { live } = await import('../tests/hands/life.ts')

const [seed = 1, steps = 100] = process.argv.slice(2).map(Number)
const root = mkdtempSync(join(tmpdir(), 'tolvan-hands-'))
const { SLOW, DO } = process.env
const isRight = await live(root, { seed, steps, slow: SLOW ? Number(SLOW) : undefined, plan: DO?.split(' ') })
rmSync(root, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
process.exit(isRight ? 0 : 1)
