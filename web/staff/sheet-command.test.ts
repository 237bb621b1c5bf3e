/*
 * Tests how sheets become commands: skipped lines and clamped times, transfer approvals, stock
 * operation policies and the splitting of long counts. The sheet helper supplies a valid default
 * that each test overrides, and sentData returns only the data of the command. One state object is
 * shared by the whole file, and the stock operation test changes it, so tests added after it see
 * the changed config.
 */
import { expect, test } from 'vitest'
import { defaultStaffConfig } from '../../shared/staff/config.ts'
import { refusal } from '../../shared/testing/shop.ts'
import { stockRoom } from '../../shared/testing/stock-room.ts'
import { createProofs } from './proofs.ts'
import { actualLines, type FilledSheet, sheetCommand, splitCount } from './sheet-command.ts'

const state = stockRoom()
const proofs = createProofs({ state } as never, {} as never)
/**
 * Overrides replace whole properties and aren't merged: passing fields drops the default fields
 * entirely.
 */
const sheet = (kind: FilledSheet['kind'], overrides: Partial<FilledSheet> = {}): FilledSheet => ({
  kind,
  meta: {},
  storeId: 'main',
  fields: {},
  photos: {},
  problems: [],
  lines: [{ itemId: 'beer', quantity: 2 }],
  ...overrides,
})
const sentData = (filledSheet: FilledSheet) => sheetCommand(filledSheet, state, proofs).data

test('a stock count skips empty lines, and keeps the time of each line unless the clock went back', () => {
  const lines = [
    { itemId: 'beer', actual: '0', countedAt: '2026-03-02T01:00:00.000Z' },
    { itemId: 'rice', actual: '' },
  ]
  // The line was counted at 01:00. With now at 03:00 that time stays; with now at 00:10 it would
  // lie in the future, so now is used instead.
  for (const [now, countedAt] of [
    ['2026-03-02T03:00:00.000Z', lines[0]?.countedAt],
    ['2026-03-02T00:10:00.000Z', '2026-03-02T00:10:00.000Z'],
  ] as const) {
    expect(actualLines('count', lines, now)).toEqual([{ itemId: 'beer', quantity: 0, countedAt }])
  }
  // Only a count carries times, so now isn't read here and can be empty.
  expect(actualLines('delivery', lines, '')).toEqual([{ itemId: 'beer', quantity: 0 }])
})

test('approving a transfer sends only the quantities that the manager changed', () => {
  // The keys have to match keyOf, which for an item without a variant ends in a bar.
  const revealed = new Map([
    ['beer|', 12],
    ['rice|', 3],
  ])
  const transfer = { id: 't' } as never
  const approves = (beer: number, rice: number) =>
    sentData(
      sheet('transfer-approve', {
        meta: { transfer, revealed },
        lines: [
          { itemId: 'beer', quantity: beer },
          { itemId: 'rice', quantity: rice },
        ],
      }),
    )
  expect(approves(12, 3)).toEqual({ id: 't' })
  expect(approves(8, 3)).toEqual({ id: 't', lines: [{ itemId: 'beer', quantity: 8 }] })
  expect(refusal(() => approves(13, 3))).toContain('cannot exceed')
  expect(refusal(() => approves(0, 0))).toContain('at least one quantity')
  // The default sheet has a beer line of 2, which must not appear in the result.
  expect(sentData(sheet('transfer-approve', { meta: { transfer, hidden: true } }))).toEqual({ id: 't' })
})

test('a stock operation needs the fields that its type requires, and doesn’t send hidden ones', () => {
  const [breakage] = defaultStaffConfig().stockOpsTypes
  const fields = { opType: 'breakage', reason: 'Fell', note: 'x' }
  expect(refusal(() => sentData(sheet('stockop', { fields })))).toContain('Add a photo')
  // This has to follow the refusal above, which relies on the default photo policy. The note and
  // photo supplied next must then be missing from the data.
  state.staffConfig.stockOpsTypes = [{ ...breakage!, photo: 'hidden', note: 'hidden' }]
  expect(sentData(sheet('stockop', { fields, photos: { main: ['photo'] } }))).toEqual({
    storeId: 'main',
    opType: 'breakage',
    reason: 'Fell',
    lines: [{ itemId: 'beer', quantity: 2 }],
  })
})

test('a stock count with more lines than one document holds is sent in parts', () => {
  const lines = Array.from({ length: 1_100 }, (_, at) => ({ itemId: `i${at}`, quantity: at }))
  const parts = splitCount({
    type: 'staff.count.submit',
    data: { storeId: 'main', lines, photos: ['photo'], area: 'Hall' },
  })
  // toMatchObject compares just the length of lines here, not their content.
  const part = (length: number) => ({ storeId: 'main', area: 'Hall', lines: { length } })
  expect(parts).toMatchObject([{ ...part(500), photos: ['photo'] }, part(500), part(100)])
  // toMatchObject ignores extra keys, so the check above would pass even if later parts repeated
  // the photos.
  expect(parts.filter((one) => 'photos' in one)).toHaveLength(1)
})
