import { join } from 'node:path'

import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

/** Values that a build fixes in the window, see `src/renderer/core/links` and `src/renderer/core/maker`. */
const BUILD_VALUES = [
  'TOLVAN_BUILD_DOCS_URL',
  'TOLVAN_BUILD_AGENTS_URL',
  'TOLVAN_BUILD_HELP_URL',
  'TOLVAN_BUILD_MAKER_NAME',
  'TOLVAN_BUILD_MAKER_ROLE',
  'TOLVAN_BUILD_MAKER_PORTRAIT_URL',
  'TOLVAN_BUILD_MAKER_CHANNEL_URL',
  'TOLVAN_BUILD_VIDEO_URL',
  'TOLVAN_BUILD_FEEDBACK_URL',
]

/** On a busy machine each build would warn that it took long. */
const checks = { bundlerTimings: false }

export default defineConfig({
  root: 'src/renderer',
  base: './',
  plugins: [react(), tailwindcss()],
  // Workers are bundled apart, with options of their own.
  worker: { format: 'es', rolldownOptions: { checks } },
  resolve: {
    alias: {
      // Its variant for browsers needs a page, and documents are read in a worker.
      'decode-named-character-reference': join(
        import.meta.dirname,
        'node_modules/decode-named-character-reference/index.js',
      ),
    },
  },
  define: Object.fromEntries(
    BUILD_VALUES.map(name => [`import.meta.env.${name}`, JSON.stringify(process.env[name] ?? '')]),
  ),
  build: {
    outDir: '../../dist/renderer',
    emptyOutDir: true,
    target: 'chrome120',
    chunkSizeWarningLimit: 8000,
    rolldownOptions: {
      checks,
      treeshake: {
        // An `index.ts` only hands on what others may use. Without this, whoever uses one thing of it loads all of it.
        moduleSideEffects: [{ test: /renderer[\\/].*[\\/]index\.tsx?$/, sideEffects: false }],
      },
      output: {
        codeSplitting: {
          // The browser reads several files at once, so the start's code comes in four parts of about one size.
          groups: [
            { name: 'react', test: /node_modules[\\/](react|react-dom|scheduler)[\\/]/, tags: ['$initial'] },
            {
              name: 'kit',
              test: /node_modules[\\/](@base-ui|@floating-ui|react-resizable-panels)[\\/]/,
              tags: ['$initial'],
            },
            { name: 'libraries', test: /node_modules[\\/]/, tags: ['$initial'] },
            { name: 'window', tags: ['$initial'] },
          ],
        },
      },
    },
  },
})
