import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'

import type { DocumentRequest } from './document.worker.ts'
import { highlighter } from './highlighter.ts'
import { MarkdownRenderer } from './index.ts'
import { readDocument } from './read-document.ts'

/**
 * Replaces the worker, which this environment lacks. The text "endless" is never answered, like one that takes minutes
 * to parse.
 */
vi.mock('./document.worker.ts?worker', () => ({
  default: class extends EventTarget {
    async postMessage({ text, isFull }: DocumentRequest) {
      if (text === 'endless') return
      const data = { tree: structuredClone(readDocument(text, isFull ? await highlighter : undefined)) }
      this.dispatchEvent(new MessageEvent('message', { data }))
    }
    terminate() {}
  },
}))

afterEach(cleanup)

const TEXT = `
# Title

\`\`\`ts
const a = "b"
\`\`\`

- [x] done

![ü](ü%20b.png) ![dot](data:image/png;base64,AA==)

[next](next.md) <b onclick="alert(1)">bold</b><script>alert(1)</script>
`

test('a document shows its images, colours and links, but runs no scripts', async () => {
  const openPath = vi.fn<(path: string) => void>()
  const resolveImage = vi.fn(async () => 'data:image/png;base64,BB==')
  const { container } = await act(async () =>
    render(<MarkdownRenderer content={TEXT} resolveImage={resolveImage} onOpenPath={openPath} />),
  )
  await vi.waitFor(() => expect(screen.getAllByRole('img')).toHaveLength(2), 20_000)
  expect(resolveImage).toHaveBeenCalledExactlyOnceWith('%C3%BC%20b.png')
  expect(screen.getByAltText('dot').getAttribute('src')).toBe('data:image/png;base64,AA==')
  const colours = [...container.querySelectorAll<HTMLElement>('.line > span')].map(each => each.getAttribute('style'))
  expect(new Set(colours).size).toBeGreaterThan(2)
  fireEvent.click(screen.getByRole('link', { name: 'next' }))
  expect(openPath).toHaveBeenCalledWith('next.md')
  expect(container.querySelector('script, [onclick]')).toBeNull()
})

test('a link within the document leads to a heading, a named element or a footnote', async () => {
  const text = ['# Über uns!', '## Again', '## Again', '<a name="here"></a>', 'Told[^1].', '[^1]: A note.']
  const links = ['#%C3%BCber-uns', '#again-1', '#here', '#gone']
  const content = [...text, ...links.map(link => `[${link}](${link})`)].join('\n\n')
  const scrolled = vi.fn<(place: Element) => void>()
  Element.prototype.scrollIntoView = function (this: Element) {
    scrolled(this)
  }
  await act(async () => render(<MarkdownRenderer content={content} />))
  await screen.findByRole('link', { name: '#gone' }, { timeout: 20_000 })
  const follow = (name: string) => {
    scrolled.mockClear()
    fireEvent.click(screen.getByRole('link', { name }))
    return scrolled.mock.calls[0]?.[0]
  }
  expect(follow('#%C3%BCber-uns')).toBe(screen.getByRole('heading', { level: 1 }))
  expect(follow('#again-1')).toBe(screen.getAllByRole('heading', { name: 'Again' })[1])
  expect(follow('#here')?.id).toContain('here')
  expect(follow('1')?.textContent).toContain('A note.')
  expect(follow('#gone')).toBeUndefined()
})

test('a compact text shows no HTML, and no picture from a server that would learn who looks', async () => {
  const pictures = ['https://evil.example/a.png', 'https://github.com.evil.example/b.png', 'b.png']
  const own = 'https://raw.githubusercontent.com/acme/skills/main/c.png'
  const content = ['# Title', '<b>bold</b>', ...[...pictures, own].map(src => `![of ${src}](${src})`)].join('\n\n')
  const { container } = render(<MarkdownRenderer variant="compact" content={content} />)
  expect((await screen.findByRole('heading', { level: 2 })).textContent).toBe('Title')
  expect(container.querySelector('b')).toBeNull()
  expect([...container.querySelectorAll('img')].map(({ src }) => src)).toEqual([own])
  screen.getByText(`of ${pictures[0]}`)
})

test('a text that cannot be parsed or rendered shows an error, and other texts still load', async () => {
  expect(() => readDocument('<i>'.repeat(1000), {} as never)).toThrow('nested too deep')
  vi.useFakeTimers()
  const { rerender } = render(<MarkdownRenderer content="endless" />)
  await act(() => vi.advanceTimersByTimeAsync(30_000))
  vi.useRealTimers()
  expect(screen.getByRole('alert').textContent).toContain('takes too long')
  rerender(<MarkdownRenderer content="short" />)
  await screen.findByText('short', {}, { timeout: 20_000 })
})
