/*
 * Checks how a debt payment is divided over receipts, and that a payment is booked once although
 * sending its photo fails the first time. The second test drives the sheet's real actions and
 * submit handler with a fake client, whose commands run against an in-memory shop. Its steps
 * depend on each other: opening the sheet captures the handler, the photo is taken next, and the
 * form is then submitted twice.
 */
import { expect, it, test, vi } from 'vitest'
import type { State } from '../../../shared/state/model.ts'
import { command, run, shop } from '../../../shared/testing/shop.ts'
import { receivableBalance } from '../../../shared/value/ledger.ts'
import type { SubmitHandler } from '../../client/client.ts'
import { fakeForm } from '../../ui/fake-form.ts'
import { allocateOldestFirst, type CollectClient, createDebtSheets } from './collect.ts'

const notas = [100_000, 150_000, 250_000].map((remaining, at) => ({ saleId: `nota${at + 1}`, remaining }))

// In the first row, 300,000 fills `nota2` with 150,000 and leaves 150,000 for `nota3`. In the
// second, nothing reaches `nota3`, so it has no allocation. In the third, 450,000 less 100,000
// leaves 350,000 over.
test.each([
  [300_000, notas.slice(1), [150_000, 150_000], 0],
  [120_000, notas.slice(1), [120_000], 0],
  [450_000, notas.slice(0, 1), [100_000], 350_000],
])('a payment of %i is spread over the chosen receipts, the oldest first', (amount, ticked, shares, rest) => {
  const answer = allocateOldestFirst(ticked, amount)
  expect([answer.allocations.map((row) => row.amount), answer.excess]).toEqual([shares, rest])
})

// The customer has no `account` in the dataset, so the sheet must derive the account id from the
// customer's id.
it.each([
  ['a customer', { id: 'dewi' }, 'cust:dewi'],
  ['a company', { id: 'maju', account: 'maju' }, 'maju'],
])(
  'collecting a debt of %s books the money once, though its photo was refused at first',
  async (_who, dataset, accountId) => {
    const customers = [{ id: 'dewi', name: 'Dewi' }] as State['customers']
    let state = run(
      shop({ customers }),
      command('account.open', { id: 'maju', kind: 'company', label: 'CV Maju' }),
      command('account.post', { accountId, amount: 90_000, reference: 'x' }),
    )
    const sent: string[] = []
    let submit: SubmitHandler | null = null
    const client = {
      // A getter, because the sheet must see the settlement in the new state when it is submitted
      // again.
      get state() {
        return state
      },
      page: { activeStore: 'main' },
      money: String,
      uid: () => `id${Math.random()}`,
      currentShift: () => undefined,
      networkDown: () => true,
      showModal: (_title: string, _body: unknown, run: SubmitHandler) => {
        submit = run
      },
      closeModal: vi.fn(),
      render: vi.fn(),
      toast: vi.fn(),
      async command(type: string, data: object) {
        sent.push(type)
        // The second command is the first attempt at the photo. Its type is noted before the
        // error, so the refused attempt counts in `sent`.
        if (sent.length === 2) throw new Error('The photo is refused')
        state = run(state, command(type, data as never))
      },
    } as unknown as CollectClient
    const place = { replaceChildren: vi.fn(), dispatchEvent: vi.fn(), setHTMLUnsafe: vi.fn() }
    // The photo is ignored unless its container is found.
    const document = { querySelector: (name: string) => (name === '#collect-proof' ? place : null) }
    const showReceipt = vi.fn()
    const { actions } = createDebtSheets(client, {
      document: document as unknown as Document,
      takePhoto: async () => `data:image/jpeg;base64,${'A'.repeat(40)}`,
      showReceipt,
    })
    actions['trade-collect-customer']?.({ dataset } as unknown as HTMLElement)
    await actions['trade-photo']?.({} as HTMLElement)
    const form = fakeForm({ amount: '40000', methodId: 'transfer', note: '' })
    const record = () => (submit as unknown as SubmitHandler)(form)
    await expect(record()).rejects.toThrow('refused')
    await record()
    expect(sent).toEqual(['account.settle', 'sale.paymentProof', 'sale.paymentProof'])
    // 90,000 owed less one payment of 40,000; a second booking would leave 10,000.
    expect(receivableBalance(state, accountId)).toBe(50_000)
    expect(showReceipt).toHaveBeenCalledOnce()
  },
)
