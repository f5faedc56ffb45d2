import { defineConfig } from 'vite'

/** Values that a build fixes in the product, see `src/main/core/env` and `src/shell/page-server.ts`. */
const BUILD_VALUES = [
  'TOLVAN_BUILD_VARIANT',
  'TOLVAN_BUILD_POSTHOG_KEY',
  'TOLVAN_BUILD_POSTHOG_HOST',
  'TOLVAN_BUILD_DOCS_URL',
  'TOLVAN_BUILD_RELEASES_URL',
  'TOLVAN_BUILD_RELEASES_REPOSITORY',
  'TOLVAN_BUILD_WEBSITE_URL',
  'TOLVAN_BUILD_ACCOUNT_URL',
  'TOLVAN_BUILD_ACCOUNT_KEY',
  'TOLVAN_BUILD_FEEDBACK_URL',
]

export default defineConfig({
  // Only packages with binaries or programs of their own stay outside the one file.
  ssr: {
    noExternal: true,
    external: ['@lydell/node-pty', '@parcel/watcher', '@napi-rs/keyring', 'ssh2'],
  },
  define: Object.fromEntries(
    BUILD_VALUES.map(name => [`process.env.${name}`, JSON.stringify(process.env[name]) ?? 'undefined']),
  ),
  build: {
    ssr: 'src/main/index.ts',
    outDir: 'dist/main',
    target: 'node26',
    minify: false,
    sourcemap: true,
    rolldownOptions: {
      // On a busy machine each build would warn that it took long.
      checks: { bundlerTimings: false },
      output: { entryFileNames: '[name].mjs', chunkFileNames: '[name].mjs' },
    },
  },
})
