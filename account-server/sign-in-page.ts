import type { IncomingMessage, ServerResponse } from 'node:http'
import { connect } from 'node:net'

import { BROWSER_PAGE_HEADERS, browserPage } from '#shared/browser-page.ts'
import { PRODUCT_NAME } from '#shared/product.ts'

import type { Accounts } from './accounts.ts'
import { readBody } from './body.ts'

const MAX_NAME = 64
/** Enough for a form with a name in any script. Much longer ones take minutes to parse. */
const MAX_FORM_BYTES = 4096

const escapeHtml = (text: string) => text.replace(/[&<>"]/g, character => `&#${character.charCodeAt(0)};`)

/**
 * The field contains `name` at first, so that nobody ends up in an empty account by another spelling. It is selected, so
 * that whoever types it again replaces it.
 */
const ask = (name: string) =>
  browserPage({
    title: `Sign in to ${PRODUCT_NAME}`,
    content: `<form method="post">
<h1>Sign in to ${PRODUCT_NAME}</h1>
<p>${PRODUCT_NAME} on this computer asks for your name.</p>
<label>Your name<input name="name" required pattern=".*\\S.*" maxlength="${MAX_NAME}" autocomplete="username" value="${escapeHtml(name)}" autofocus onfocus="this.select()"></label>
<button>Sign in</button>
<small>Your account stays on this computer. It needs no password, and nothing is sent to Google, GitHub or anyone else.</small>
</form>`,
  })

const EXPIRED = browserPage({
  title: `Sign in to ${PRODUCT_NAME}`,
  content: `<div role="alert">
<h1>This page is too old</h1>
<p>${PRODUCT_NAME} no longer waits for it. Go back to ${PRODUCT_NAME} and sign in from there again.</p>
</div>`,
})

/**
 * Asks for a name, and sends the browser back to the program with a code. Everybody on this machine may open the page:
 * the code is worthless without the program's verifier and key.
 */
export async function answerSignInPage(
  request: IncomingMessage,
  response: ServerResponse,
  query: URLSearchParams,
  accounts: Accounts,
): Promise<void> {
  const callback = readCallback(query.get('redirect_to'))
  const challenge = query.get('code_challenge') ?? ''
  if (!callback || !/^[\w-]{43}$/.test(challenge) || query.get('code_challenge_method')?.toUpperCase() !== 'S256') {
    response.writeHead(400, { 'Content-Type': 'text/plain' }).end(`Please open this page from ${PRODUCT_NAME}.`)
    return
  }
  if (!(await isOpen(Number(callback.port)))) {
    response.writeHead(410, BROWSER_PAGE_HEADERS).end(EXPIRED)
    return
  }
  const form = request.method === 'POST' ? await readBody(request, MAX_FORM_BYTES) : ''
  const name = new URLSearchParams(form).get('name')?.trim()
  if (!name) {
    response.writeHead(200, BROWSER_PAGE_HEADERS).end(ask(query.get('name')?.slice(0, MAX_NAME) ?? ''))
    return
  }
  callback.searchParams.set('code', accounts.makeCode(name.slice(0, MAX_NAME), challenge))
  response.writeHead(303, { Location: callback.href }).end()
}

/** A code goes only to a program on this machine. */
function readCallback(address: string | null): URL | undefined {
  const url = URL.parse(address ?? '')
  return url && /^http:\/\/127\.0\.0\.1:\d+\/callback$/.test(url.href) ? url : undefined
}

/** Whether the program still waits for the answer. */
function isOpen(port: number): Promise<boolean> {
  return new Promise(resolve => {
    const socket = connect(port, '127.0.0.1')
    socket.once('connect', () => resolve(true)).once('error', () => resolve(false))
    socket.once('connect', () => socket.destroy())
  })
}
