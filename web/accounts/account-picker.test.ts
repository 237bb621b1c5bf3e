/*
 * Opens the account picker in a simulated page and checks which accounts it lists for an initial
 * search.
 */
import { GlobalWindow } from 'happy-dom'
import { afterEach, expect, test, vi } from 'vitest'
import type { AccountRow } from '../../shared/accounts/rows.ts'
import { shop } from '../../shared/testing/shop.ts'
import { createAccountPicker } from './account-picker.ts'

afterEach(() => vi.unstubAllGlobals())

test('the account picker finds accounts by name, and lists all companies if none matches', () => {
  const { document, MutationObserver } = new GlobalWindow()
  // Node has no `MutationObserver`, so the simulated window lends its own until `afterEach` takes
  // it back.
  vi.stubGlobal('MutationObserver', MutationObserver)
  document.body.innerHTML = '<div id="modal-root"></div>'
  const company = { kind: 'company', status: 'open', storeIds: [] }
  const accounts = ['Villa 3', 'Kurir Kilat'].map((label) => ({ ...company, id: label, label }))
  const client = {
    state: shop({ accounts: accounts as unknown as AccountRow[] }),
    page: { activeStore: 'main' },
    now: () => '2026-12-30T08:00:00.000Z',
    money: String,
  }
  const picker = createAccountPicker(
    client as unknown as Parameters<typeof createAccountPicker>[0],
    document as unknown as Document,
  )
  // Opening the picker again closes the one before, so the second search doesn't see old rows.
  const offered = (query: string) => {
    picker.choose({ query, onPick: () => undefined })
    return accounts.map(({ id }) => document.querySelector(`[data-id="${id}"]`) !== null)
  }
  expect(offered('Villa 3')).toEqual([true, false])
  // A number plate matches no account, so `choose` drops it and searches for nothing.
  expect(offered('DD 1234 AB')).toEqual([true, true])
})
