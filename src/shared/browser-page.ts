/**
 * The frame of the few pages that open in the person's own browser, where the window's style sheet cannot be used. Its
 * colours are those of the window. `content` is HTML.
 */
export function browserPage({
  title,
  lang = 'en',
  content,
}: {
  title: string
  lang?: string
  content: string
}): string {
  return `<!doctype html>
<html lang="${lang}">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>${STYLE}</style>
<main>${MARK}${content}</main>
</html>`
}

/** Sent with such a page. The form's answer leads to the program, which listens on a port of its own. */
export const BROWSER_PAGE_HEADERS = {
  'Content-Type': 'text/html; charset=utf-8',
  'Content-Security-Policy':
    "default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'; form-action 'self' http://127.0.0.1:*; base-uri 'none'; frame-ancestors 'none'",
  'Cache-Control': 'no-store',
  'Referrer-Policy': 'no-referrer',
}

const STYLE = `
:root {
  color-scheme: light dark;
  --background-1: light-dark(#ffffff, #181a1c);
  --control: light-dark(#ffffff, #1e2023);
  --border: light-dark(#dee0e2, #2b2d30);
  --border-control: light-dark(#cfd1d5, #3a3d41);
  --foreground: light-dark(#1c1f24, #e6e8ea);
  --foreground-muted: light-dark(#4b4f55, #b0b4ba);
  --foreground-passive: light-dark(#5f646b, #999da3);
  --accent: light-dark(#1461c0, #70adfb);
  --accent-fill: #2068cb;
  --accent-fill-hover: #145ec1;
  --accent-foreground: #ffffff;
  --destructive: light-dark(#c22826, #f97770);
}
*, ::before, ::after { box-sizing: border-box; }
html { height: 100%; background: var(--background-1); color: var(--foreground); font: 13px/20px 'Inter Variable', Inter, system-ui, 'Segoe UI', sans-serif; }
body { margin: 0; padding: min(24vh, 240px) 24px 24px; }
main { max-width: 320px; margin: auto; }
.mark { display: block; height: 40px; margin-bottom: 24px; fill: var(--foreground); }
.off { fill: color-mix(in srgb, var(--foreground) 24%, transparent); }
.live { fill: var(--accent); }
h1 { margin: 0 0 4px; font-size: 20px; font-weight: 500; line-height: 28px; letter-spacing: -0.01em; }
p { margin: 0; color: var(--foreground-muted); }
label { display: block; margin-top: 24px; font-weight: 500; }
input, button { width: 100%; height: 40px; border-radius: 6px; font: inherit; }
input { margin-top: 8px; padding: 0 12px; border: 1px solid var(--border-control); background: var(--control); color: inherit; font-weight: 400; }
input:focus { border-color: var(--accent); outline: 1px solid var(--accent); }
input:user-invalid { border-color: var(--destructive); outline-color: var(--destructive); }
button { margin-top: 12px; border: 0; background: var(--accent-fill); color: var(--accent-foreground); font-weight: 500; }
button:hover { background: var(--accent-fill-hover); }
button:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
small { display: block; margin-top: 24px; padding-top: 16px; border-top: 1px solid var(--border); color: var(--foreground-passive); font-size: 12px; line-height: 16px; text-wrap: pretty; }
`

/** The program's mark: dots that are on, off and, for a working agent, coloured. */
const MARK = (() => {
  const rows = [
    ['', '', ''],
    ['off', '', 'off'],
    ['off', '', 'off'],
    ['off', 'live', 'off'],
  ]
  const dots = rows.flatMap((row, y) =>
    row.map((kind, x) => `<circle cx="${4 + 10 * x}" cy="${4 + 10 * y}" r="3.5" class="${kind}"/>`),
  )
  return `<svg class="mark" viewBox="0 0 28 38" aria-hidden="true">${dots.join('')}</svg>`
})()
