import { httpRequest } from '../http/index.ts'
import type { EventProperties } from './properties.ts'

export interface PostHogProject {
  key: string
  /** As `normalizeHost` returns it. */
  host: string
}

/** Stalled requests must not pile up while the service cannot be reached. */
const CAPTURE_TIMEOUT_MS = 5000

/** `eu.example.com/` → `https://eu.example.com` */
export function normalizeHost(host: string): string {
  const address = host.trim().replace(/\/+$/, '')
  return address === '' || /^https?:\/\//i.test(address) ? address : `https://${address}`
}

/** Sends one event, and ignores failures. */
export async function sendEvent(project: PostHogProject, event: string, properties: EventProperties): Promise<void> {
  try {
    await post(project, '/capture/', { event, properties }, CAPTURE_TIMEOUT_MS)
  } catch {
    // Offline, blocked or too slow: the event is lost, and that is fine.
  }
}

/** The boolean feature flags of this person, or undefined when the request fails. */
export async function fetchFeatureFlags(
  project: PostHogProject,
  distinctId: string,
  person: EventProperties,
): Promise<Record<string, boolean> | undefined> {
  try {
    const response = await post(project, '/decide/?v=3', { distinct_id: distinctId, person_properties: person })
    if (!response.ok) return undefined
    const answer = (await response.json()) as { featureFlags?: Record<string, unknown> }
    const flags: Record<string, boolean> = {}
    for (const [name, value] of Object.entries(answer.featureFlags ?? {})) {
      if (value === true || value === 'true') flags[name] = true
      else if (value === false || value === 'false') flags[name] = false
    }
    return flags
  } catch {
    return undefined
  }
}

function post(project: PostHogProject, path: string, body: object, timeoutMs?: number): Promise<Response> {
  return httpRequest(project.host + path, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ api_key: project.key, ...body }),
    timeoutMs,
  })
}
