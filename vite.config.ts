import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

export default defineConfig({
  root: 'src/renderer',
  base: './',
  plugins: [react(), tailwindcss()],
  worker: { format: 'es' },
  // See `src/renderer/core/links`.
  define: Object.fromEntries(
    ['TOLVAN_BUILD_AGENTS_URL', 'TOLVAN_BUILD_HELP_URL'].map(name => [
      `import.meta.env.${name}`,
      JSON.stringify(process.env[name] ?? ''),
    ]),
  ),
  build: { outDir: '../../dist/renderer', emptyOutDir: true, target: 'chrome120', chunkSizeWarningLimit: 8000 },
})
