/*
 * Checks that the button for new codes follows the user's rights in both places that offer it: the
 * notice inside the label sheet and the catalogue's toolbar. The fake `showModal` keeps the sheet
 * as text, so the action has to run before the text is searched.
 */
import { expect, test } from 'vitest'
import { stockRoom } from '../../shared/testing/stock-room.ts'
import { pageWith } from '../ui/fake-page.ts'
import { html } from '../ui/html.ts'
import { createLabelsUI } from './labels.ts'

test.each([true, false])('labels offer to make missing codes if the role may save them: %s', (canWrite) => {
  let sheet = ''
  const client = {
    state: { ...stockRoom(), staffDocuments: [{ id: 'in', lines: [{ itemId: 'beer', quantity: 2 }] }] },
    page: { activeStore: 'main' },
    can: () => canWrite,
    showModal: (_title: string, body: unknown) => {
      sheet = String(body)
    },
  }
  const labels = createLabelsUI(client as never, { page: pageWith(), bridge: { native: () => false } } as never)
  labels.actions['labels-staff-document']?.({ dataset: { id: 'in' } } as never)
  const offers = [sheet, html`${labels.labels.toolbar()}`.text]
  expect(offers.map((text) => text.includes('labels-generate'))).toEqual([canWrite, canWrite])
})
