import { spawn } from 'node:child_process'

const OPENERS: Partial<Record<NodeJS.Platform, [string, ...string[]]>> = {
  darwin: ['open'],
  // Takes the address as it is; no shell reads it.
  win32: ['rundll32.exe', 'url.dll,FileProtocolHandler'],
}

/** Opens an address in the person's own browser or mail program. Others could start any program. */
export function openExternal(address: string): Promise<void> {
  const url = URL.parse(address)
  if (!url || !['http:', 'https:', 'mailto:'].includes(url.protocol)) {
    return Promise.reject(new Error(`Only web and mail addresses can be opened: ${address}`))
  }
  const [program, ...args] = OPENERS[process.platform] ?? ['xdg-open']
  return new Promise((resolve, reject) => {
    const child = spawn(program, [...args, url.href], { detached: true, stdio: 'ignore' })
    child.on('error', () => reject(new Error(`Addresses cannot be opened here: ${program} is missing`)))
    child.on('spawn', () => {
      child.unref()
      resolve()
    })
  })
}
