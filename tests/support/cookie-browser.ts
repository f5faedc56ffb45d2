/**
 * Returns a function that requests pages as a browser does: it keeps cookies, and sends a form if it gets one. It does
 * not follow redirects, so that tests can see where they lead.
 */
export function createBrowser() {
  const cookies = new Map<string, string>()
  return async (address: string, form?: Record<string, string>): Promise<Response> => {
    const cookie = [...cookies].map(([name, value]) => `${name}=${value}`).join('; ')
    const sent = form && { method: 'POST', body: new URLSearchParams(form) }
    const answer = await fetch(address, { ...sent, headers: { cookie }, redirect: 'manual' })
    for (const line of answer.headers.getSetCookie()) {
      const [name = '', value = ''] = line.split(';')[0]!.split('=')
      cookies.set(name, value)
    }
    return answer
  }
}

export const locationOf = (answer: Response): string => answer.headers.get('location') ?? ''
