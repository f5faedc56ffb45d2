import { FEEDBACK_URL } from '../../core/maker/index.ts'

interface Feedback {
  feedback: string
  contactEmail: string
  /** Null while GitHub is not connected. */
  githubUser: { login: string; name: string | null } | null
  appVersion: string
}

export function buildFeedbackContent({ feedback, contactEmail, githubUser, appVersion }: Feedback): string {
  const login = githubUser?.login.trim()
  const name = githubUser?.name?.trim()
  const identity = name && login ? `${name} (@${login})` : name || (login && `@${login}`)
  const details = [
    ['Contact', contactEmail.trim()],
    ['GitHub', identity],
    ['Tolvan Version', appVersion.trim()],
  ].flatMap(([label, value]) => (value ? `${label}: ${value}` : []))
  return [feedback.trim(), details.join('\n')].filter(Boolean).join('\n\n')
}

/** Long enough for pictures on a slow network. The dialog can't be closed by Escape until then. */
const TIMEOUT_MS = 120_000

/** The chat service refuses longer messages. */
const MAX_LENGTH = 2000

/** Sends a message to the webhook of the chat service. Rejects if the service does not accept it. */
export async function sendFeedback(content: string, pictures: readonly File[]): Promise<void> {
  const signal = AbortSignal.timeout(TIMEOUT_MS)
  const { ok, status } = await fetch(FEEDBACK_URL, { method: 'POST', signal, ...describe(content, pictures) })
  if (!ok) throw new Error(`The service answered with status ${status}`)
}

function describe(content: string, pictures: readonly File[]): RequestInit {
  if (pictures.length === 0 && content.length <= MAX_LENGTH) {
    return { headers: { 'Content-Type': 'application/json' }, body: JSON.stringify({ content }) }
  }
  const message = beginningOf(content)
  const files = [...pictures]
  if (message !== content) files.push(new File([content], 'feedback.txt', { type: 'text/plain' }))
  const body = new FormData()
  body.append('content', message)
  files.forEach((file, index) => body.append(`file${index}`, file, file.name))
  return { body }
}

/** As much as fits into a message. A form sends each line break as two characters. */
function beginningOf(content: string): string {
  const sent = content.replaceAll('\n', '\r\n').slice(0, MAX_LENGTH)
  // The cut can be inside an emoji.
  return sent
    .replaceAll('\r\n', '\n')
    .replace(/\p{Surrogate}$/u, '')
    .trimEnd()
}
