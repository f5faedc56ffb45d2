import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, renderHook, waitFor } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'

const system = Object.assign(new EventTarget(), { matches: false })
let stored: string | null
let page: typeof import('./index.ts')

beforeEach(async () => {
  vi.stubGlobal('matchMedia', () => system)
  vi.stubGlobal('tolvan', {
    invoke: (channel: string, _key: string, value: string | null) => {
      if (channel === 'appSettings.update') stored = value
      return Promise.resolve({ value: stored, defaults: null, overrides: {} })
    },
  })
  system.matches = false
  stored = null
  document.documentElement.className = ''
  page = await import('./index.ts')
})

const look = () => [document.documentElement.className, localStorage.getItem('tolvan-theme')]

function show() {
  const client = new QueryClient()
  return renderHook(page.useTheme, {
    wrapper: ({ children }) => (
      <QueryClientProvider client={client}>
        <page.ThemeProvider>{children}</page.ThemeProvider>
      </QueryClientProvider>
    ),
  }).result
}

test('without a choice the window follows the system, and terminals are notified', async () => {
  const repaint = vi.fn()
  page.onThemeApplied(repaint)
  const theme = show()
  await waitFor(() => expect(look()).toEqual(['volight', 'null']))
  act(() => {
    system.matches = true
    system.dispatchEvent(new Event('change'))
  })
  expect(look()).toEqual(['vodark', 'null'])
  expect(theme.current.effectiveTheme).toBe('vodark')
  expect(repaint).toHaveBeenCalledTimes(2)

  act(() => theme.current.toggleTheme())
  await waitFor(() => expect(look()).toEqual(['volight', '"volight"']))
  expect(stored).toBe('volight')
  act(() => void system.dispatchEvent(new Event('change')))
  expect(look()[0]).toBe('volight')
})

test('until the setting has loaded, the page keeps the theme it started with', async () => {
  document.documentElement.className = 'vodark'
  stored = 'volight'
  const theme = show()
  expect([theme.current.effectiveTheme, look()[0]]).toEqual(['vodark', 'vodark'])
  await waitFor(() => expect(look()).toEqual(['volight', '"volight"']))
})

test('a theme of another version counts as no choice', async () => {
  stored = 'neon'
  show()
  await waitFor(() => expect(look()).toEqual(['volight', 'null']))
})
