/*
 * Checks how card codes are made, fingerprinted, looked up, refused in commands and masked. `CODE`
 * and `GIFT` name the same card, one in clear and one as its fingerprint, and the tests compare
 * how each form is treated.
 */
import { expect, test } from 'vitest'
import { command, refusal, run } from '../testing/shop.ts'
import { GIFT, giftCardLine, sell, studio } from '../testing/studio.ts'
import { assertCardAdmissible, cardCodeFor, cardRef, maskCards, newCardCode, resolveCard } from './cards.ts'

const CODE = '0123456789ABCDEF'

test('a new gift card code has 80 random bits, and its fingerprint never changes', () => {
  // Only the first ten of the eleven bytes are used, five bits per character. Bytes 1 and 2 begin
  // 00000 00100 00001, which gives 0, 4, 1.
  expect(newCardCode(Uint8Array.from([1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11]))).toBe('041061050R3GG28A')
  expect(newCardCode(new Uint8Array(10).fill(255))).toBe('Z'.repeat(16))
  expect(refusal(() => newCardCode(new Uint8Array(9)))).toContain('INVALID_CODE')
  // If fingerprints changed, every card that was sold would be lost.
  expect(cardRef(CODE)).toBe('hZp69vBxsgQ.CDEF')
  // Too short, small letters, a space, and too long: the code must already be normalized.
  for (const wrong of ['ABCDE', 'abcdef', 'ABC DEF', 'A'.repeat(17)]) {
    expect(refusal(() => cardRef(wrong))).toContain('INVALID_CODE')
  }
})

test('gift cards are found by code, but commands may contain only the code of older cards', () => {
  const old = command('prepaid.issue', {
    code: 'OLDCARD1',
    amount: 1_000,
    payments: [{ methodId: 'cash', amount: 1_000 }],
  })
  const state = run(studio(), sell([giftCardLine(50_000)], 50_000), old)
  // The new card resolves to its fingerprint account from either form, the older one to its plain
  // code. `NOCARD99` is well formed but unknown, hence null.
  expect([CODE, GIFT, 'OLDCARD1', cardRef('OLDCARD1'), 'NOCARD99'].map((code) => resolveCard(state, code))).toEqual([
    `card:${GIFT}`,
    `card:${GIFT}`,
    'card:OLDCARD1',
    'card:OLDCARD1',
    null,
  ])
  expect([cardCodeFor(state, CODE), cardCodeFor(state, 'OLDCARD1')]).toEqual([GIFT, 'OLDCARD1'])
  const pay = (code: string) => command('sale.complete', { payments: [{ methodId: 'value:prepaid', code }] })
  expect(refusal(() => assertCardAdmissible(state, pay('OLDCARD1')))).toContain('passed')
  const redeem = command('sale.complete', { lines: [{ redeem: { code: CODE } }] })
  // One clear code among fingerprints is enough to refuse the whole batch.
  const batch = command('prepaid.batch', { codes: [GIFT, CODE] })
  for (const record of [pay(CODE), redeem, batch, sell([giftCardLine(50_000, CODE)], 50_000)]) {
    expect(refusal(() => assertCardAdmissible(state, record))).toContain('CARD_CODE_CLEAR')
  }
})

test('maskCards leaves only the last four characters of gift card codes', () => {
  // Covers a code under its own key, in a list, inside free text and in an account id. A
  // fingerprint ends with the same four characters as its code, so both forms mask alike.
  const record = { code: CODE, codes: [GIFT], note: `moved from card:${CODE}`, account: `card:${GIFT}`, amount: 5 }
  expect(maskCards(record)).toEqual({
    code: '****CDEF',
    codes: ['****CDEF'],
    note: 'moved from card:****CDEF',
    account: 'card:****CDEF',
    amount: 5,
  })
})
