/** Every user of the machine can read the arguments of curl, and who has the token can report in an agent's name. */
export const PRINT_TOKEN = `printf 'X-Tolvan-Token: %s' "$TOLVAN_HOOK_TOKEN"`

/** Posts to the hook server, whatever proxy the person has. The token's header is read from where `tokenHeader` says. */
export function makeCurlCommand(eventType: string, tokenHeader: string): string {
  return [
    `curl -q -sf --noproxy '*' -X POST`,
    '-H "Content-Type: application/json"',
    `-H ${tokenHeader}`,
    '-H "X-Tolvan-Pty-Id: $TOLVAN_PTY_ID"',
    `-H "X-Tolvan-Event-Type: ${eventType}"`,
    '"http://127.0.0.1:$TOLVAN_HOOK_PORT/hook"',
    // Some machines have no curl.
    '2>/dev/null',
  ].join(' ')
}
