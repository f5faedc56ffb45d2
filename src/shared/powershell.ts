/** The arguments with which PowerShell runs a script. Without the first command, it replaces foreign letters by "?". */
export const powershellArgs = (script: string): string[] => [
  '-NoProfile',
  '-Command',
  `[Console]::OutputEncoding = [Text.Encoding]::UTF8; ${script}`,
]
