import { spawn } from 'node:child_process'

const OPENED_MS = 3000

const OPENERS: Partial<Record<NodeJS.Platform, [string, ...string[]]>> = {
  darwin: ['open'],
  // Takes the address as it is; no shell reads it.
  win32: ['rundll32.exe', 'url.dll,FileProtocolHandler'],
}

/** Opens an address in the person's own browser or mail program. Others could start any program. */
export function openExternal(address: string): Promise<void> {
  const url = URL.parse(address)
  if (url && ['http:', 'https:', 'mailto:'].includes(url.protocol)) return openUrl(url.href)
  return Promise.reject(new Error(`Only web and mail addresses can be opened: ${address}`))
}

/** Hands an address to the system. Fails when the system says at once that no program is made for it. */
export function openUrl(url: string): Promise<void> {
  const [program, ...args] = OPENERS[process.platform] ?? ['xdg-open']
  return new Promise((resolve, reject) => {
    const child = spawn(program, [...args, url], { detached: true, stdio: 'ignore' })
    child.unref()
    // An opener that is still there has become the program itself.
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
