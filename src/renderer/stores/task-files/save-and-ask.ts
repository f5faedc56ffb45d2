import { when } from 'mobx'

import { lastName } from '#shared/paths.ts'

import { showModal } from '../../core/modal-host/index.ts'
import { modalStore } from '../../core/modals/index.ts'
import { toastFailure } from '../../core/toast/index.ts'
import { modelRegistry } from '../models/index.ts'

interface Question {
  filePath: string
  /** Called with whether the file was saved in the end. */
  callbacks: ((isSaved: boolean) => void)[]
}

/** Files with a conflict, by URI. The person is asked about one after another. */
const questions = new Map<string, Question>()
let asked: string | undefined

/**
 * Shows an error if saving fails, and asks which version to keep if others have changed the file. Resolves after the
 * answer, and returns whether the file was saved.
 */
export function saveAndAsk(uri: string, path: string): Promise<boolean> {
  return settle(uri, path, modelRegistry.saveFile(uri))
}

async function settle(uri: string, filePath: string, saving: Promise<'saved' | 'conflict'>): Promise<boolean> {
  try {
    if ((await saving) === 'saved') return true
  } catch (error) {
    toastFailure(`Failed to save ${lastName(filePath)}`, error)
    return false
  }
  const question = questions.get(uri) ?? { filePath, callbacks: [] }
  questions.set(uri, question)
  const answer = new Promise<boolean>(resolve => question.callbacks.push(resolve))
  askNext()
  return answer
}

function askNext(): void {
  const [next] = questions
  if (asked !== undefined || !next) return
  const [uri, question] = next
  const { filePath } = question
  asked = uri
  showModal('conflictDialog', {
    filePath,
    onSuccess: accept => {
      asked = undefined
      questions.delete(uri)
      void takeAnswer(uri, question, accept)
    },
  })
  void forgetWhenLeft(uri)
}

async function takeAnswer(uri: string, { filePath, callbacks }: Question, accept: boolean): Promise<void> {
  const isSaved = await settle(uri, filePath, modelRegistry.resolveConflict(uri, accept))
  for (const callBack of callbacks) callBack(isSaved)
  askNext()
}

/** The dialog can also disappear without an answer. The next save then asks again. */
async function forgetWhenLeft(uri: string): Promise<void> {
  await when(() => !modalStore.isOpen)
  if (asked !== uri) return
  asked = undefined
  for (const { callbacks } of questions.values()) for (const callBack of callbacks) callBack(false)
  questions.clear()
}
