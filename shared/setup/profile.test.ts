/*
 * Applies the built-in starting profiles to new and changed shops, and checks which commands are
 * planned and what is left alone. Plans are compared as short strings of area, row and field, such
 * as "orderType dine_in serviceCharge", so a failure shows which entry differs. The later tests
 * cover settings changed by the owner, a sample catalogue, and the exact messages for invalid
 * profiles.
 */
import { describe, expect, test } from 'vitest'
import { upsert } from '../testing/entities.ts'
import { applyPlan } from '../testing/plans.ts'
import { command, refusal, run } from '../testing/shop.ts'
import { createState } from './new-shop.ts'
import { loadProfiles, type Profile, type ProfileId, validateProfile } from './profile.ts'
import { profilePlan } from './profile-plan.ts'

const profile = (id: ProfileId) => loadProfiles().find((row) => row.id === id) as Profile
/**
 * Commands have no `field`, so `filter(Boolean)` shortens them to area and row.
 */
const refs = (rows: ReadonlyArray<{ area: string; ref: string; field?: string }>) =>
  rows.map(({ area, ref, field }) => [area, ref, field].filter(Boolean).join(' '))
/**
 * The tests share this state as their starting point, so what they run on it must return a new
 * state rather than change this one.
 */
const fresh = createState()

describe('a new shop', () => {
  // The order of the expected entries is part of the test: plugins, proof tags, payments, then
  // order types, as the planners run.
  test.each<[ProfileId, string[]]>([
    ['cafe', ['plugin production', 'config production.sendOnPayment', 'proofTag main', 'payment qris']],
    [
      'restaurant',
      [
        'plugin restaurant',
        'config restaurant.claimMinutes',
        'plugin production',
        'config production.sendOnPayment',
        'proofTag main',
        'payment qris',
        'payment transfer',
      ],
    ],
    ['retail', ['proofTag main', 'payment transfer', 'orderType dine_in']],
    ['lodging', ['proofTag main', 'payment transfer', 'payment qris']],
    [
      'activities',
      ['proofTag main', 'payment transfer', 'payment profile-ewallet', 'orderType dine_in', 'orderType delivery'],
    ],
  ])('applies the starting profile %s once', (id, expected) => {
    const plan = profilePlan(fresh, profile(id), 'main')
    expect(refs(plan.commands)).toEqual(expected)
    expect(plan.ignored).toEqual([])
    // Planning again on the result shows that the commands were complete. A value that was written
    // but still differs would come back here, as a command or as ignored.
    const again = profilePlan(applyPlan(fresh, plan.commands), profile(id), 'main')
    expect([again.commands, again.ignored]).toEqual([[], []])
  })

  test('gets the labels of its profile in its own language, else in English', () => {
    const tags = (lang: string) =>
      profilePlan(fresh, profile('restaurant'), 'main', { lang }).commands.find(({ area }) => area === 'proofTag')?.data
    // The third tag tells the languages apart. French has no list in this profile, so it gets the
    // English "Card slip".
    expect(tags('id')).toEqual({ id: 'main', proofTags: ['QRIS', 'Transfer', 'Struk kartu'] })
    expect(tags('fr')).toEqual({ id: 'main', proofTags: ['QRIS', 'Transfer', 'Card slip'] })
  })
})

test('a starting profile keeps settings that the owner changed, and lists them', () => {
  // Leaves room for one tag under the limit of 30. The profile brings three, so the whole addition
  // is ignored.
  const tags = Array.from({ length: 29 }, (_, index) => `tag ${index}`)
  // Each change blocks one part of the restaurant profile, except the order type: that one matters
  // for the retail check below.
  const state = run(
    fresh,
    upsert('stores', { id: 'main', proofTags: tags }),
    upsert('orderTypes', { id: 'takeaway', color: 'red' }),
    command('plugins.configure', { id: 'restaurant', storeId: 'main', config: { claimMinutes: 20 } }),
    command('entity.delete', { id: 'qris' }, { entity: 'paymentMethods' }),
  )
  const planned = profilePlan(state, profile('restaurant'), 'main')
  expect(refs(planned.ignored)).toEqual(['config restaurant.claimMinutes', 'proofTag main', 'payment qris'])
  expect(refs(planned.commands)).toEqual([
    'plugin restaurant',
    'plugin production',
    'config production.sendOnPayment',
    'payment transfer',
  ])
  // The stored takeaway row means that the shop has its own order types, so the retail change to
  // dine_in is listed instead of planned. In a new shop the same change is a command.
  expect(refs(profilePlan(state, profile('retail'), 'main').ignored)).toContain('orderType dine_in serviceCharge')

  // Here the second store alone freezes the order types, as no type was stored.
  const two = run(fresh, upsert('stores', { id: 'beach', name: 'Beach' }))
  expect(refs(profilePlan(two, profile('retail'), 'beach').ignored)).toEqual(['orderType dine_in serviceCharge'])
})

test('a sample catalogue adds missing categories, and changes no existing one', () => {
  const categories = [
    { id: 'hot', name: { en: 'Hot', id: 'Panas' } },
    { id: 'cold', name: 'Cold' },
  ]
  // The catalogue is added to a copy, so the profile itself stays as loaded.
  const sample = { ...profile('cafe'), catalogue: { categories } }
  const state = run(fresh, upsert('categories', { id: 'cold', name: 'Iced' }))
  const { commands } = profilePlan(state, sample, 'main', { lang: 'id' })
  // "Iced" keeps its name although the sample calls the same id "Cold", and the new category takes
  // its Indonesian name.
  expect(applyPlan(state, commands).categories.map((row) => row.name)).toEqual(['Iced', 'Panas'])
})

// Each change replaces whole top-level fields of the cafe profile, which is valid otherwise, so
// the message comes from that change. The `constructor` case checks that a name inherited by every
// object isn't taken for a plugin.
test.each<[change: object, detail: string]>([
  [{ id: 'bar' }, 'profile bar: unknown id'],
  [{ extra: 1 }, 'profile cafe: .extra is not a profile field'],
  [
    { catalogue: { items: [{ plan: 1 }] } },
    'profile cafe: catalogue.items.0.plan: no price, plan or offer in a profile',
  ],
  [{ plugins: [{ id: 'constructor' }] }, 'profile cafe: plugins: unknown plugin constructor'],
  [
    { plugins: [{ id: 'team', config: { tips: 1 } }] },
    'profile cafe: plugins.team.config.tips is not a setting of the plugin',
  ],
  [{ store: { proofTags: { en: [' '] } } }, 'profile cafe: store.proofTags'],
  [{ paymentMethods: [{ id: 'x', name: { id: 'X' } }] }, 'profile cafe: paymentMethods.x.name needs an en text'],
  [{ roles: ['barista'] }, 'profile cafe: roles: barista is not an existing role'],
])('a starting profile with %j is refused', (change, detail) => {
  expect(refusal(() => validateProfile({ ...profile('cafe'), ...change }))).toBe(detail)
})
