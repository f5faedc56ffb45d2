import { readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'

import packageJson from '../../../../package.json' with { type: 'json' }

/** What `npm run package` writes into the file `program.json` of a packaged program. */
export interface PackagedProgram {
  version: string
  /** Absent in programs that never look for a newer version. */
  updates?: { url: string; key: string }
}

/** The folder of a built program. When the source itself runs, there is none. */
const home = import.meta.filename.endsWith('.ts') ? undefined : resolve(import.meta.dirname, '..')

function readPackaged(): PackagedProgram | undefined {
  if (!home) return undefined
  try {
    return JSON.parse(readFileSync(join(home, 'program.json'), 'utf8')) as PackagedProgram
  } catch {
    return undefined
  }
}

const packaged = readPackaged()

/** The program that runs. `home` is only set if it was packaged. */
export const runningProgram: PackagedProgram & { home?: string } = packaged
  ? { ...packaged, home }
  : { version: packageJson.version }
