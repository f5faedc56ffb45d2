import type { Bridge } from '#shared/bridge.ts'

import type { PageMessage, WindowMessage } from './protocol.ts'

interface PageOptions {
  /** The only origin that gets the bridge. */
  origin: string
  /** Address of the main process's socket. */
  url: string
  secret: string
  /** Records every event that arrives, for tests that drive the window. */
  recordEvents: boolean
}

/** The script that the browser runs in each new document before the page's own scripts. */
export function pageScript(options: PageOptions): string {
  return `(${installBridge.toString()})(${JSON.stringify(options)})`
}

/** Its source text is sent to the page, so it can use nothing from outside this function. */
function installBridge({ origin, url, secret, recordEvents }: PageOptions): void {
  interface Page {
    location: { origin: string }
    top: unknown
    tolvan?: Bridge
    tolvanFile?: (id: number) => unknown
    tolvanEvents?: { channel: string; data: unknown; time: number }[]
    trustedTypes?: { createPolicy(name: string, rules: Record<string, (text: string) => string>): void }
    WebSocket: new (
      url: string,
      protocols: string[],
    ) => {
      readyState: number
      send(text: string): void
      addEventListener(type: string, listener: (event: { data: string }) => void): void
    }
    addEventListener(type: string, listener: () => void): void
    reportError(error: unknown): void
  }
  const page = globalThis as unknown as Page
  // Embedded pages and pages of other origins get no bridge.
  if (page.location.origin !== origin || page.top !== page) return

  // The browser enforces Trusted Types here, and libraries write markup without a policy of their own. The content
  // security policy still applies.
  const unchanged = (text: string) => text
  page.trustedTypes?.createPolicy('default', {
    createHTML: unchanged,
    createScript: unchanged,
    createScriptURL: unchanged,
  })

  /** Acknowledgements are collected, so that not every small message causes one. */
  const TELL_AT = 16 * 1024
  const TELL_AFTER_MS = 1000

  const waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>()
  const listeners = new Map<string, Set<(data: unknown) => unknown>>()
  const files = new Map<number, unknown>()
  const taken = new Map<string, number>()
  let unsent: PageMessage[] = []
  let lastId = 0
  let leaving = false
  let tellTimer: ReturnType<typeof setTimeout> | undefined
  let socket: InstanceType<Page['WebSocket']>

  const send = (message: PageMessage) => {
    if (socket.readyState === 1) socket.send(JSON.stringify(message))
    else unsent.push(message)
  }
  const tell = () => {
    clearTimeout(tellTimer)
    tellTimer = undefined
    if (taken.size > 0) send(['taken', [...taken]])
    taken.clear()
  }
  const take = (lane: string, size: number) => {
    taken.set(lane, (taken.get(lane) ?? 0) + size)
    if (taken.get(lane)! >= TELL_AT) tell()
    else tellTimer ??= setTimeout(tell, TELL_AFTER_MS)
  }

  const receive = (text: string) => {
    const message = JSON.parse(text) as WindowMessage
    if (message[0] === 'event') {
      const [, lane, channel, data] = message
      if (recordEvents) page.tolvanEvents!.push({ channel, data, time: Date.now() })
      const pending: Promise<unknown>[] = []
      for (const listener of listeners.get(channel) ?? []) {
        try {
          const result = listener(data)
          if (result instanceof Promise) pending.push(result)
        } catch (error) {
          page.reportError(error)
        }
      }
      if (pending.length === 0) take(lane, text.length)
      else void Promise.allSettled(pending).then(() => take(lane, text.length))
      return
    }
    const request = waiting.get(message[1])
    waiting.delete(message[1])
    if (message[0] === 'answer') request?.resolve(message[2])
    else request?.reject(new Error(message[2]))
  }

  const connect = () => {
    socket = new page.WebSocket(url, [secret])
    socket.addEventListener('message', event => event.data.split('\n').forEach(receive))
    socket.addEventListener('open', () => {
      const messages = unsent
      unsent = []
      for (const message of messages) send(message)
    })
    socket.addEventListener('close', () => {
      taken.clear()
      for (const { reject } of waiting.values()) reject(new Error('The connection to the main process was lost'))
      waiting.clear()
      unsent = []
      if (!leaving) setTimeout(connect, 200)
    })
  }

  const invoke = (channel: string, ...args: unknown[]) =>
    new Promise<unknown>((resolve, reject) => {
      const id = ++lastId
      waiting.set(id, { resolve, reject })
      const missing = args.flatMap((arg, index) => (arg === undefined ? [index] : []))
      send(['invoke', id, channel, args, missing])
    })

  const bridge: Bridge = {
    invoke,
    eventSend: (channel, data) => send(['event', channel, data]),
    eventOn: (channel, callback) => {
      const set = listeners.get(channel) ?? new Set()
      listeners.set(channel, set)
      const listener = (data: unknown) => callback(data)
      set.add(listener)
      return () => {
        set.delete(listener)
        if (set.size === 0 && listeners.get(channel) === set) listeners.delete(channel)
      }
    },
    getPathForFile: async file => {
      const id = ++lastId
      files.set(id, file)
      try {
        return (await invoke('shell.pathOfFile', id)) as string
      } catch {
        return ''
      } finally {
        files.delete(id)
      }
    },
  }

  if (recordEvents) page.tolvanEvents = []
  Object.defineProperty(page, 'tolvan', { value: Object.freeze(bridge) })
  // The browser reveals a file's path to the main process only, which gets the file object through this function.
  Object.defineProperty(page, 'tolvanFile', { value: (id: number) => files.get(id) })
  page.addEventListener('pagehide', () => {
    leaving = true
  })
  connect()
}
