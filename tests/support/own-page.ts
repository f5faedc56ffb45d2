import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { chromium, type Browser } from 'playwright-core'
import { build, preview, type InlineConfig } from 'vite'

import { findBrowser } from '../../src/shell/browser/find.js'

export interface OwnPage {
  url: string
  /** The served folder. Files may be added. */
  folder: string
  browser: Browser
  close: () => Promise<void>
}

/** Builds and serves a page for tests, and starts a headless browser for it. */
export async function openOwnPage(root: string): Promise<OwnPage> {
  const folder = await mkdtemp(join(tmpdir(), 'tolvan-page-'))
  const config: InlineConfig = { configFile: false, root, logLevel: 'warn' }
  await build({
    ...config,
    plugins: [react(), tailwindcss()],
    worker: { format: 'es' },
    build: { outDir: folder, emptyOutDir: true, chunkSizeWarningLimit: 8000 },
  })
  const server = await preview({
    ...config,
    build: { outDir: folder },
    preview: { port: 0, host: '127.0.0.1' },
  })
  const browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox', '--disable-gpu'] })
  return {
    url: server.resolvedUrls?.local[0] ?? '',
    folder,
    browser,
    close: async () => {
      await browser.close()
      await server.close()
      await rm(folder, { recursive: true, force: true })
    },
  }
}
