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
  if (!url || !['http:', 'https:', 'mailto:'].includes(url.protocol)) {
    return Promise.reject(new Error(`Only web and mail addresses can be opened: ${address}`))
  }
  noteOpened(url.href)
  return openUrl(url.href)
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

/** The system gives an address back within this time, if it does. */
const RETURN_MS = 10_000
/** When each address was given to the system. */
const opened = new Map<string, number>()

function noteOpened(url: string): void {
  for (const [each, at] of opened) if (Date.now() - at > RETURN_MS) opened.delete(each)
  opened.set(url, Date.now())
}

/** Starts another browser of the same kind, which uses the person's own profile. */
export function startPersonsBrowser(browser: string, ...addresses: string[]): void {
  spawn(browser, addresses, { detached: true, stdio: 'ignore' }).unref()
}

/**
 * Opens the addresses that pages of our window's browser lead to. When that browser is also the person's own one, macOS
 * gives them back to the running one, which may be ours. Then a second one is started, with the person's own profile.
 */
export function createOutsideOpener(
  browser: string,
  system: NodeJS.Platform = process.platform,
  open: (url: string) => Promise<void> = openExternal,
  start = startPersonsBrowser,
): (url: string) => void {
  return url => {
    const isReturned = system === 'darwin' && Date.now() - (opened.get(url) ?? 0) < RETURN_MS
    if (isReturned) {
      opened.delete(url)
      start(browser, url)
      return
    }
    noteOpened(url)
    open(url).catch(() => {})
  }
}
