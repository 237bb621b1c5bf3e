import { defineConfig } from 'vitest/config'
import { splitTexts } from './dev/split-texts.ts'

const { apply: _onlyInBuilds, ...builtTexts } = splitTexts()

const stories = {
  isolate: false,
  globalSetup: 'e2e/setup.ts',
  // Each step has a patience of its own, and names itself.
  testTimeout: 300_000,
  hookTimeout: 300_000,
  // What a till does reaches the shop's server in its own time.
  expect: { poll: { timeout: 90_000 } },
}

export default defineConfig({
  test: {
    reporters: 'minimal',
    // A run reads again what an earlier one made of files that are still the same.
    experimental: { fsModuleCache: true },
    projects: [
      {
        test: {
          name: 'rules',
          include: ['{shared,web,server,dev}/**/*.test.ts'],
          environment: 'node',
          // Loading the program anew for each file takes longer than all tests.
          isolate: false,
          setupFiles: 'dev/test-setup.ts',
          // A busy machine is slow, and no fault of a whole simulated day.
          testTimeout: 300_000,
          hookTimeout: 300_000,
        },
      },
      {
        // A built till has other texts than its source: what rules say on a receipt must still be there.
        plugins: [builtTexts],
        test: {
          name: 'built',
          include: ['shared/plugins/**/*.test.ts'],
          // One looks at the texts that the build replaces; whole evenings of a kitchen take long and say nothing.
          exclude: ['shared/plugins/loader.test.ts', 'shared/plugins/production/{begun-dishes,evening}.test.ts'],
          environment: 'node',
          isolate: false,
          setupFiles: 'dev/test-setup.ts',
          testTimeout: 300_000,
        },
      },
      {
        test: {
          ...stories,
          name: 'browser',
          include: ['e2e/**/*.test.ts'],
        },
      },
      {
        // Told once more, at a shop server that somebody else wrote.
        test: {
          ...stories,
          name: 'plain',
          include: ['e2e/{floor-and-till,settings}.test.ts'],
          env: { PLAIN_SHOP: 'yes' },
        },
      },
    ],
  },
})
