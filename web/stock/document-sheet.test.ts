/*
 * Checks the sheet of a stock document and the lines inside it without a browser. Tests of the
 * sheet give it a fake client and fake lines, catch what it passes to showModal, and look at the
 * markup or submit it. Tests of the lines run the real createDocumentLines() on a small page and
 * read its inputs. Both start from the sample stock room, changed where a test needs other goods
 * or documents.
 */
import { expect, test, vi } from 'vitest'
import { documentStatuses, documentTypes } from '../../shared/stock/document-rows.ts'
import { item } from '../../shared/testing/shop.ts'
import { stockRoom } from '../../shared/testing/stock-room.ts'
import type { SubmitHandler } from '../client/client.ts'
import { fakeForm } from '../ui/fake-form.ts'
import { pageWith, stubGlobalPage } from '../ui/fake-page.ts'
import { html } from '../ui/html.ts'
import { createDocumentLines } from './document-lines.ts'
import { createDocumentSheet, documentStatusName, documentTypeName } from './document-sheet.ts'

test('each type and status of a stock document has a name, and no two types have the same', () => {
  const kinds = documentTypes.map(documentTypeName)
  expect(new Set(kinds).size).toBe(kinds.length)
  const statuses = ['partial', ...documentStatuses]
  // An underscore in a name, as in inventory_count, would show that the raw type came through
  // instead of words.
  expect(kinds.filter((name) => name.includes('_'))).toEqual([])
  // A status that comes back unchanged has no name of its own.
  expect(statuses.filter((status) => documentStatusName(status) === status)).toEqual([])
})

/**
 * Opens and submits the sheet of a stored document. Returns the statuses that it offers, whether its lines keep their
 * costs, and what it sends.
 */
async function openStored(paper: object) {
  // Filled while the sheet is opened and submitted: body and submit by showModal(), costs by
  // readLines().
  const sheet = { body: '', submit: null as SubmitHandler | null, costs: false }
  const command = vi.fn()
  const client = {
    state: { ...stockRoom(), documents: [{ id: 'd1', storeId: 'main', ...paper }] },
    page: { activeStore: 'main' },
    actor: () => 'owner',
    mediaSrc: String,
    command,
    showModal: (_: string, body: object, submit: SubmitHandler) => Object.assign(sheet, { body: String(body), submit }),
    closeModal: () => undefined,
    render: () => undefined,
    toast: () => undefined,
  }
  const lines = {
    lineList: () => html``,
    scanDocument: () => false,
    // Notes whether the sheet asks for costs and returns no lines, so the lines that are sent say
    // nothing about the stored ones.
    readLines: (_: HTMLFormElement, { costs }: { costs: boolean }) => {
      sheet.costs = costs
      return []
    },
  }
  const { actions } = createDocumentSheet(client as never, { lines, pickPhoto: () => undefined } as never)
  actions['edit-document']({ dataset: { id: 'd1' } } as never)
  // The s flag lets the match run over line breaks. Without a select for the status, choices is
  // empty and so is the list of statuses.
  const [, choices = ''] = /<select name="status"(.*?)<\/select>/s.exec(sheet.body) ?? []
  const { type, status } = paper as { type: string; status: string }
  // The form has only these three fields. Type and status repeat the stored values, so they don't
  // count as edits.
  await sheet.submit?.(fakeForm({ type, status, storeId: 'main' }))
  const statuses = [...choices.matchAll(/<option value="(\w+)"/g)].map(([, id]) => id)
  // The second argument of the first command is what was sent; it is undefined if there was no
  // command.
  return { statuses, costs: sheet.costs, sent: command.mock.calls[0]?.[1] }
}

test('a stock count that is a draft can be cancelled, and an applied one can’t', async () => {
  const statuses = async (status: string) => (await openStored({ type: 'inventory_count', status, lines: [] })).statuses
  expect(await statuses('draft')).toEqual(['applied', 'draft', 'cancelled'])
  expect(await statuses('applied')).toEqual(['applied', 'draft'])
})

test('saving a stored document sends only what was edited, so that a colleague’s changes stay', async () => {
  const { sent } = await openStored({ type: 'reception', status: 'draft', note: 'Dented', lines: [] })
  // The form has no note, so 'Dented' becomes '' and counts as the one edit. The unchanged type
  // and status are absent.
  expect(sent).toEqual({ id: 'd1', note: '', known: { lines: [] } })
})

test('saving a sent shipment keeps the costs of its lines, and adds none if they have none', async () => {
  const costs = async (line: object) => {
    const lines = [{ itemId: 'beer', quantity: 1, ...line }]
    return (await openStored({ type: 'transfer_shipment', status: 'sent', toStoreId: 'ubud', lines })).costs
  }
  // The first shipment has a line with a cost of 20000, so costs are read; the second has none, so
  // they are left out.
  expect([await costs({ cost: 20_000 }), await costs({})]).toEqual([true, false])
})

test('the quantities of a stock operation are typed on a keyboard with a minus, also on an iPhone', () => {
  const page = pageWith(html`<div id="modal-root"></div>`)
  stubGlobalPage(page)
  const client = { state: stockRoom(), now: () => '2026-03-02T04:00:00.000Z', toast: () => undefined }
  const lines = createDocumentLines(client, { document: page })
  const root = page.getElementById('modal-root') as HTMLElement
  root.innerHTML = lines.lineList([{ itemId: 'beer' }], { costs: false }).text
  const keyboards = () =>
    [...page.querySelectorAll<HTMLElement>('[data-line-quantity]')].map((field) => field.inputMode)
  // The list starts unsigned, and a decimal keyboard has no minus on an iPhone.
  expect(keyboards()).toEqual(['decimal'])
  lines.setSigned(page.querySelector('.document-lines') as HTMLElement, true)
  lines.pickDocumentLine('coffee')
  // The two values cover two paths: setSigned() switches the line of beer that is there already,
  // and the line of coffee, added later, takes the setting from the list's data-signed.
  expect(keyboards()).toEqual(['text', 'text'])
})

test('a line of a document gets the cost of the chosen variant, unless another cost was typed', () => {
  const page = pageWith(html`<div id="modal-root"></div>`)
  stubGlobalPage(page)
  const sizes = [20_000, 45_000].map((cost) => ({ id: `v${cost}`, name: 'Size', price: 90_000, cost }))
  const state = stockRoom({ items: [item('oil', 90_000, { cost: 20_000, trackStock: true, variants: sizes })] })
  const lines = createDocumentLines({ state, now: String, toast: () => undefined }, { document: page })
  const root = page.getElementById('modal-root') as HTMLElement
  root.innerHTML = lines.lineList([], { costs: true }).text
  // No variant is picked yet, so the line starts with the item's own cost, 20000.
  lines.pickDocumentLine('oil')
  const [size, cost] = ['variant', 'cost'].map((name) => page.querySelector(`[data-line-${name}]`) as HTMLInputElement)
  const choose = (id: string) => {
    if (size) size.value = id
    // Setting the value fires no event, so the change handler is called directly.
    lines.change[0]?.run(size as HTMLInputElement)
    return cost?.value
  }
  // The 20000 in the field is a usual cost of these goods, so it counts as not typed and gives way
  // to 45000.
  expect(choose('v45000')).toBe('45000')
  if (cost) cost.value = '41000'
  // 41000 is the cost of neither the item nor a variant, so it counts as typed and stays.
  expect(choose('v20000')).toBe('41000')
})

test('the sheet of a delivery that changed the stock offers to adjust it', () => {
  const offersAdjustment = (status: string): boolean => {
    let sheet = ''
    const showModal = (_title: string, body: unknown) => {
      sheet = String(body)
    }
    const documents = [{ id: 'd1', type: 'reception', storeId: 'main', status, lines: [] }]
    const client = {
      state: { ...stockRoom(), documents },
      page: { activeStore: 'main' },
      actor: () => 'owner',
      showModal,
    }
    const { actions } = createDocumentSheet(client as never, { lines: { lineList: () => html`` } } as never)
    actions['edit-document']({ dataset: { id: 'd1' } } as never)
    // The button is recognised by its action name in the markup, so the sheet needn't be
    // submitted.
    return sheet.includes('stock-adjust')
  }
  expect(['draft', 'received'].map(offersAdjustment)).toEqual([false, true])
})
