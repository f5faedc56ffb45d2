import { z } from 'zod'

import { err, ok, type Result } from '#shared/result.ts'

/** The output of a provision command: how to reach the machine that it has created. */
const provisionOutputSchema = z.object({
  /** The command's own id for the machine. May be empty. */
  id: z.string(),
  host: z.string().trim().min(1, 'Provisioner output must contain a non-empty "host" field'),
  port: z.number().optional(),
  username: z.string().optional(),
  /** The task's folder there. */
  worktreePath: z.string().optional(),
  password: z.string().optional(),
})

export type ProvisionOutput = z.infer<typeof provisionOutputSchema>

const QUOTED_LENGTH = 200

export function parseProvisionOutput(text: string): Result<ProvisionOutput, { type: 'parse-error'; message: string }> {
  const failure = (message: string) => err({ type: 'parse-error' as const, message })
  const output = text.trim()
  if (output === '') return failure('Provisioner returned empty output')
  let value: unknown
  try {
    value = JSON.parse(output)
  } catch {
    const quoted = maskPassword(output).slice(0, QUOTED_LENGTH)
    return failure(`Could not parse provisioner output as JSON: ${quoted}`)
  }
  const checked = provisionOutputSchema.safeParse(value)
  return checked.success ? ok(checked.data) : failure(z.prettifyError(checked.error))
}

/** If the text is not JSON, the end of a password is unknown, so everything after it is removed. */
function maskPassword(text: string): string {
  return text.replace(/(pass\w*).*/is, '$1 ***')
}
