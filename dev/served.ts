import { shopServer } from '../server/http.ts'
import { compressedFiles } from './compressed-files.ts'
import { customerDisplay } from './customer-display.ts'

/** How a built client is served, with the shop that a file holds. */
export const served = (shop?: string) => ({
  preview: {
    host: 'localhost',
    headers: {
      'content-security-policy':
        "default-src 'self'; img-src * data: blob:; style-src 'self' 'unsafe-inline'; font-src 'self' data:; object-src 'none'; base-uri 'none'; frame-ancestors 'none'",
      'x-content-type-options': 'nosniff',
    },
  },
  plugins: [compressedFiles(), shopServer(shop), customerDisplay()],
})
