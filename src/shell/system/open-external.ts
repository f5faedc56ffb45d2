import { spawn } from 'node:child_process'

const OPENED_MS = 3000

const OPENERS: Partial<Record<NodeJS.Platform, [string, ...string[]]>> = {
  darwin: ['open'],
  // It gets the address unchanged, since no shell interprets it.
  win32: ['rundll32.exe', 'url.dll,FileProtocolHandler'],
}

/**
 * Opens an address in the person's own browser or mail program. Other schemes are refused, since they could start any
 * program.
 */
export function openExternal(address: string): Promise<void> {
  const url = URL.parse(address)
  if (url && ['http:', 'https:', 'mailto:'].includes(url.protocol)) return openUrl(url.href)
  return Promise.reject(new Error(`Only web and mail addresses can be opened: ${address}`))
}

/** Lets the operating system open an address. Rejects when it reports at once that no program can open it. */
export function openUrl(url: string): Promise<void> {
  const [program, ...args] = OPENERS[process.platform] ?? ['xdg-open']
  return new Promise((resolve, reject) => {
    const child = spawn(program, [...args, url], { detached: true, stdio: 'ignore' })
    child.unref()
    // Some openers turn into the opened program and keep running, which counts as success.
    const timer = setTimeout(resolve, OPENED_MS)
    child.on('error', () => {
      clearTimeout(timer)
      reject(new Error(`Addresses cannot be opened here: ${program} is missing`))
    })
    child.on('exit', code => {
      clearTimeout(timer)
      if (code === 0) resolve()
      else reject(new Error(`No program opens ${URL.parse(url)?.protocol ?? url} addresses here`))
    })
  })
}
