import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

import { PRODUCT_NAME } from '#shared/product.ts'

const run = promisify(execFile)

/** The arguments with which these programs show a text. */
const PROGRAMS: Record<string, (text: string) => string[]> = {
  'notify-send': text => ['--urgency=critical', PRODUCT_NAME, text],
  zenity: text => ['--error', '--no-markup', `--title=${PRODUCT_NAME}`, `--text=${text}`],
  xmessage: text => ['-center', text],
  // The text is passed as an argument, never as part of the script.
  osascript: text => [
    ...['on run {title, reason}', 'activate', 'display alert title message reason as critical', 'end run'].flatMap(
      line => ['-e', line],
    ),
    PRODUCT_NAME,
    text,
  ],
}

/** Shows a text without our window, with the first of the programs above that can. */
export async function showOutside(text: string): Promise<void> {
  for (const [program, args] of Object.entries(PROGRAMS)) {
    try {
      await run(program, args(text))
      return
    } catch (error) {
      // Dialogs also fail if they are closed without their button.
      if ((error as { code?: unknown }).code !== 'ENOENT' && program !== 'notify-send') return
    }
  }
}
