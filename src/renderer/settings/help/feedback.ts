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

/** Sends a message to the webhook of the chat service. Rejects if the service does not accept it. */
export async function sendFeedback(content: string, files: readonly File[]): Promise<void> {
  const { ok, status } = await fetch(FEEDBACK_URL, { method: 'POST', ...describe(content, files) })
  if (!ok) throw new Error(`The service answered with status ${status}`)
}

function describe(content: string, files: readonly File[]): RequestInit {
  if (files.length === 0) {
    return { headers: { 'Content-Type': 'application/json' }, body: JSON.stringify({ content }) }
  }
  const body = new FormData()
  body.append('content', content)
  files.forEach((file, index) => body.append(`file${index}`, file, file.name))
  return { body }
}
