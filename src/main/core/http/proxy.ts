import { setGlobalProxyFromEnv } from 'node:http'

/** The names of this machine itself, which no proxy could reach. */
const THIS_MACHINE = ['localhost', '.localhost', '127.0.0.1', '[::1]']

/** Sends all later requests through the proxy that the environment names, as git and other programs do. */
export function adoptProxy(env = process.env): void {
  const read = (name: string) => env[name] || env[name.toUpperCase()]
  const readProxy = (name: string) => {
    const address = read(name) || read('all_proxy')
    return address && !address.includes('://') ? `http://${address}` : address
  }
  const [http_proxy, https_proxy] = [readProxy('http_proxy'), readProxy('https_proxy')]
  const exceptions = read('no_proxy')
  // Node.js understands the "*" for all addresses only if nothing else is listed.
  if ((!http_proxy && !https_proxy) || exceptions?.trim() === '*') return
  const no_proxy = [exceptions, ...THIS_MACHINE].filter(Boolean).join(',')
  setGlobalProxyFromEnv({ http_proxy, https_proxy, no_proxy })
}
