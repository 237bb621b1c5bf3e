import { GlobalWindow } from 'happy-dom'
import { afterEach, expect, test, vi } from 'vitest'
import type { State } from '../../shared/state/model.ts'
import { shop } from '../../shared/testing/shop.ts'
import { createTipLater } from './tip-later.ts'

afterEach(() => vi.unstubAllGlobals())

test('a manager’s cash tip for an earlier shift names its drawer if several tills are open', async () => {
  const { document, MutationObserver, FormData, Event } = new GlobalWindow()
  vi.stubGlobal('MutationObserver', MutationObserver)
  vi.stubGlobal('FormData', FormData)
  document.body.innerHTML = '<div id="modal-root"></div>'
  const sale = { id: 'lunch', type: 'SALE', total: 100_000, storeId: 'main', shiftId: 'yesterday', payments: [] }
  const shifts = ['yesterday', 'bar', 'counter'].map((id, at) => ({ id, status: at ? 'open' : 'closed' }))
  const state = shop({ sales: [sale], shifts, stores: [{ id: 'main', tipsEnabled: true }] } as unknown as State)
  const sent: object[] = []
  const client = {
    state,
    page: { activeStore: 'main' },
    money: String,
    can: () => true,
    canView: () => true,
    role: () => 'manager',
    currentShift: () => state.shifts[1],
    command: async (_type: string, data: object) => void sent.push(data),
    toast() {},
    errorText: String,
  }
  const deps = { document: document as unknown as Document, backToReceipt() {} }
  createTipLater(client as unknown as Parameters<typeof createTipLater>[0], deps).actions['tip-add']?.({
    dataset: { id: 'lunch' },
  } as unknown as HTMLElement)
  document.querySelector('[name="amount"]')?.setAttribute('value', '5000')
  document.querySelector('form')?.dispatchEvent(new Event('submit', { bubbles: true }))
  await vi.waitFor(() => expect(sent).toMatchObject([{ amount: 5_000, shiftId: 'bar' }]))
})
