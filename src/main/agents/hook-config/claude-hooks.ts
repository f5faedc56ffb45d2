import { ConfigText, isJsonObject } from '../config-files/index.ts'
import { makeCurlCommand, PRINT_TOKEN } from './curl-command.ts'

/** Claude Code's hooks, and the type of event that each reports. */
const HOOK_EVENT_MAP = { Notification: 'notification', Stop: 'stop' }
/** Marks Tolvan's own entries among the person's. */
const TOLVAN_MARKER = 'TOLVAN_HOOK_PORT'

/** Claude Code passes the event to a hook on standard input. */
export function makeClaudeHookCommand(eventType: string, platform = process.platform): string {
  // On Windows other users cannot see command lines, and curl there cannot read `/dev/fd`.
  if (platform === 'win32') return `${makeCurlCommand(eventType, '"X-Tolvan-Token: $TOLVAN_HOOK_TOKEN"')} -d @- || true`
  return `{ ${PRINT_TOKEN} | ${makeCurlCommand(eventType, '@/dev/fd/4')} -d @- 4<&0 <&3; } 3<&0 || true`
}

/** The person's entries for a hook, then Tolvan's. */
export function buildHookEntries(existing: unknown, command: string): unknown[] {
  const entries = Array.isArray(existing) ? (existing as unknown[]) : []
  const own = { hooks: [{ type: 'command', command }] }
  return [...entries.filter(entry => !JSON.stringify(entry).includes(TOLVAN_MARKER)), own]
}

/** Claude Code's settings with Tolvan's hooks among the person's. Throws for a text that is no JSON object. */
export function withClaudeHooks(text: string): string {
  const settings = new ConfigText(text, 'json')
  const hooks = isJsonObject(settings.value.hooks) ? settings.value.hooks : {}
  const entries = Object.entries(HOOK_EVENT_MAP).map(([hook, eventType]) => [
    hook,
    buildHookEntries(hooks[hook], makeClaudeHookCommand(eventType)),
  ])
  return settings.withValue({ ...settings.value, hooks: { ...hooks, ...Object.fromEntries(entries) } })
}
