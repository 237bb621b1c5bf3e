import { defineConfig } from 'vite'
import { BROWSERS, warnOldBrowsers } from './dev/browsers.ts'
import { createBuildInfo } from './dev/build-info.ts'
import { compressFiles } from './dev/compress-files.ts'
import { customerDisplay } from './dev/customer-display.ts'
import { addOfflineWorker } from './dev/offline-shell.ts'
import { preloadProgram } from './dev/preload-program.ts'
import { shopServer } from './dev/shop-plugin.ts'
import { splitTexts } from './dev/split-texts.ts'

/** Where the links in mails lead, outside the application. */
const ACCOUNT_PAGES = ['invite', 'reset', 'forgot', 'verify'].map((name) => `console/${name}.html`)

export default defineConfig(({ command }) => ({
  // The page works from any folder, and at `/console` as well as at `/`.
  base: './',
  server: { host: 'localhost', fs: { deny: ['.env', '.env.*', '*.{crt,pem}', '**/.git/**', '**/.data/**'] } },
  preview: { host: 'localhost' },
  // What is built is what a shop runs, also when a test builds it.
  define: {
    BUILD_INFO: JSON.stringify(createBuildInfo()),
    ...(command === 'build' && { 'import.meta.env.PROD': 'true', 'import.meta.env.DEV': 'false' }),
  },
  build: {
    outDir: 'dist/client',
    target: BROWSERS,
    // One file: without a network it must all be there anyway.
    chunkSizeWarningLimit: 4_000,
    // Making the files small takes longer than all the rest, and is worth it.
    rollupOptions: { input: ['index.html', ...ACCOUNT_PAGES], checks: { bundlerTimings: false } },
  },
  plugins: [
    warnOldBrowsers(),
    splitTexts(),
    preloadProgram(),
    compressFiles(),
    shopServer(),
    customerDisplay(),
    addOfflineWorker(),
  ],
}))
