import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['{shared,web,dev}/**/*.test.ts'],
    environment: 'node',
  },
})
