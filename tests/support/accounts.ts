import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { startAccountServer } from '../../account-server/index.ts'
import { createBrowser, locationOf } from './cookie-browser.ts'
import { Disturbances } from './disturbances.ts'
import { startHttpService, type ServiceReply, type ServiceRequest } from './http-service.ts'

/** Does what a person does in the browser: enters a name and is sent back to the program. */
export async function signInAt(address: string, name = 'Ada'): Promise<void> {
  const visit = createBrowser()
  const page = locationOf(await visit(address))
  await visit(locationOf(await visit(page, { name })))
}

export type Accounts = Awaited<ReturnType<typeof startAccounts>>

/** An account service that records its requests, and answers as a test wants. */
export async function startAccounts() {
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-accounts-'))
  const warn = (message: string) => console.warn(message)
  const accounts = await startAccountServer({ file: join(folder, 'account.db'), createServer, warn })
  const disturbances = new Disturbances()

  const forward = async ({ method, path, headers, body }: ServiceRequest): Promise<ServiceReply> => {
    const isForm = headers['content-type']?.includes('form-urlencoded')
    const passedOn = ['apikey', 'authorization', 'accept', 'prefer', 'content-type']
    const answer = await fetch(accounts.url + path, {
      method,
      headers: passedOn.map(name => [name, String(headers[name] ?? '')]),
      body: isForm ? new URLSearchParams(body as Record<string, string>).toString() : JSON.stringify(body),
      redirect: 'manual',
    })
    const location = answer.headers.get('location')
    return { status: answer.status, headers: location ? { location } : {}, text: await answer.text() }
  }
  const { url, requests, close } = await startHttpService(request =>
    disturbances.answer(`${request.method} ${request.path.split('?')[0]}`, () => forward(request)),
  )
  return {
    url,
    /** The service itself, which also has the channels. It records nothing. */
    channelsUrl: accounts.url,
    key: accounts.key,
    resumeSession: accounts.resumeSession,
    requests,
    /** The next answers to such a request, as in `disturb('GET /rest/v1/profiles', { status: 500 })`. */
    disturb: disturbances.add.bind(disturbances),
    async close() {
      await close()
      accounts.dispose()
      rmSync(folder, { recursive: true })
    },
  }
}
