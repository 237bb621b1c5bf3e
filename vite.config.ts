import { defineConfig } from 'vite'
import { offlineShell } from './dev/offline-shell.ts'
import { shopServer } from './dev/shop-server/http.ts'

export default defineConfig({
  // The page works from any folder, and at `/console` as well as at `/`.
  base: './',
  server: { host: 'localhost' },
  preview: { host: 'localhost' },
  plugins: [shopServer(), offlineShell()],
})
