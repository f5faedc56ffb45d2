import type { IncomingMessage, ServerResponse } from 'node:http'

import { BROWSER_PAGE_HEADERS, browserPage } from '#shared/browser-page.ts'
import { errorMessage } from '#shared/error-message.ts'
import { PRODUCT_NAME } from '#shared/product.ts'

import { LoopbackServer } from '../loopback-server/index.ts'
import { shell } from '../shell/index.ts'

interface CallbackOptions {
  /** Returns the address that the browser opens, for the one to which it then returns. */
  addressFor: (callback: string) => string
  /** The browser must bring this back, unless it is undefined. */
  state: string | undefined
  errorRedirectUrl: string | undefined
  timeoutMs: number
  signal: AbortSignal | undefined
}

/** The browser may ask for the page's icon, or load the page again. */
const LINGER_MS = 2000

const DONE = browserPage({
  title: PRODUCT_NAME,
  lang: 'pt-BR',
  content: `<div role="status"><h1>Autenticado com sucesso.</h1> <p>Pode fechar esta aba.</p></div><script>close()</script>`,
})

/** Opens a page in the browser, and waits until the browser returns from it with a code. */
export async function receiveCode({
  addressFor,
  state,
  errorRedirectUrl,
  timeoutMs,
  signal,
}: CallbackOptions): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>()
  // It can fail while the server is still opening.
  promise.catch(() => {})

  const answer = async ({ url }: IncomingMessage, response: ServerResponse) => {
    const { pathname, searchParams } = new URL(url ?? '', 'http://localhost')
    if (pathname !== '/callback') {
      response.writeHead(404).end()
      return
    }
    const code = searchParams.get('code')
    if (code && (state === undefined || searchParams.get('state') === state)) {
      response.writeHead(200, BROWSER_PAGE_HEADERS).end(DONE)
      resolve(code)
      return
    }
    if (errorRedirectUrl) response.writeHead(302, { Location: errorRedirectUrl }).end()
    else response.writeHead(400, { 'Content-Type': 'text/plain' }).end(`${PRODUCT_NAME} could not sign you in.`)
    reject(new Error('State mismatch or missing code in OAuth callback'))
  }

  const server = new LoopbackServer({ name: 'OAuth', answer })
  const timer = setTimeout(() => reject(new Error('OAuth authentication timed out')), timeoutMs)
  const cancel = () => reject(new DOMException('The sign-in was cancelled', 'AbortError'))
  signal?.addEventListener('abort', cancel, { once: true })
  let lingerMs = 0
  try {
    signal?.throwIfAborted()
    await server.open()
    openPage(addressFor(`http://127.0.0.1:${server.port}/callback`)).catch((error: unknown) =>
      reject(new Error(`Failed to open browser: ${errorMessage(error)}`, { cause: error })),
    )
    const code = await promise
    lingerMs = LINGER_MS
    return code
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', cancel)
    setTimeout(() => server.close(), lingerMs).unref()
  }
}

/** A machine without a browser of its own, such as a container, has at least the one that shows the window. */
function openPage(address: string): Promise<void> {
  return shell.openExternal(address).catch((error: unknown) => {
    if (!shell.hasWindow) throw error
    return shell.openBrowserWindow(address)
  })
}
