/*
 * Runs `updateState` through a table in which each row overrides a few shared facts or fields of
 * the latest release and names the expected `available`, then checks the minimum version
 * separately.
 */
import { expect, test } from 'vitest'
import { updateState } from './update-state.ts'

test('an app update is offered only for new native code, or if the app can’t load web bundles', () => {
  const facts = {
    versionCode: 1440,
    versionName: '1.1440',
    canInstall: true,
    silent: false,
    updater: true,
    bundles: true,
    nativeHash: 'aa',
    pendingBundle: 0,
  }
  const latest = { versionCode: 1500, versionName: '1.1500', nativeHash: 'aa' }
  const cases = [
    [{}, {}, false],
    [{}, { nativeHash: 'bb' }, true],
    [{}, { nativeHash: 'bb', versionCode: 1440 }, false],
    [{ bundles: false }, {}, true],
    [{ nativeHash: null }, {}, true],
  ] as const
  for (const [own, published, available] of cases) {
    const info = { latest: { ...latest, ...published } }
    expect(updateState({ ...facts, ...own }, info).available, JSON.stringify([own, published])).toBe(available)
  }
  // The client's own version counts if given: 1.1460 meets the minimum of 1.1450, but without it
  // the app's 1.1440 falls short.
  expect(updateState(facts, { minVersion: '1.1450' }, '1.1460').required).toBe(false)
  expect(updateState(facts, { minVersion: '1.1450' }).required).toBe(true)
  expect(updateState(null, { latest, minVersion: '9' })).toMatchObject({ available: false, required: false })
})
