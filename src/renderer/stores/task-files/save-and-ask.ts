import { when } from 'mobx'

import { lastName } from '#shared/paths.ts'

import { showModal } from '../../core/modal-host/index.ts'
import { modalStore } from '../../core/modals/index.ts'
import { toastFailure } from '../../core/toast/index.ts'
import { modelRegistry } from '../models/index.ts'

/** Files with a conflict, as paths by URI. The person is asked about one after another. */
const questions = new Map<string, string>()
let asked: string | undefined

/** Shows an error if saving fails, and asks which version to keep if others have changed the file. */
export function saveAndAsk(uri: string, path: string): Promise<void> {
  return settle(uri, path, modelRegistry.saveFile(uri))
}

async function settle(uri: string, path: string, saving: Promise<'saved' | 'conflict'>): Promise<void> {
  try {
    if ((await saving) === 'saved') return
    questions.set(uri, path)
    askNext()
  } catch (error) {
    toastFailure(`Failed to save ${lastName(path)}`, error)
  }
}

function askNext(): void {
  const [next] = questions
  if (asked !== undefined || !next) return
  const [uri, filePath] = next
  asked = uri
  showModal('conflictDialog', {
    filePath,
    onSuccess: accept => {
      asked = undefined
      questions.delete(uri)
      void settle(uri, filePath, modelRegistry.resolveConflict(uri, accept)).then(askNext)
    },
  })
  void forgetWhenLeft(uri)
}

/** The dialog can also disappear without an answer. The next save then asks again. */
async function forgetWhenLeft(uri: string): Promise<void> {
  await when(() => !modalStore.isOpen)
  if (asked !== uri) return
  asked = undefined
  questions.clear()
}
