import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

export default defineConfig({
  root: 'src/renderer',
  base: './',
  plugins: [react(), tailwindcss()],
  worker: { format: 'es' },
  // A page that whoever publishes the build may name.
  define: { 'import.meta.env.TOLVAN_BUILD_AGENTS_URL': JSON.stringify(process.env.TOLVAN_BUILD_AGENTS_URL ?? '') },
  build: { outDir: '../../dist/renderer', emptyOutDir: true, target: 'chrome120', chunkSizeWarningLimit: 8000 },
})
