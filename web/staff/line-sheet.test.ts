/*
 * Runs the real line sheet against a small client that keeps the envelope in memory and draws the
 * modal into a fake page. Typing is imitated by setting the note and calling the captured
 * listener, and the drafts left in the envelope are then counted.
 */
import { expect, test, vi } from 'vitest'
import { NOON, shop } from '../../shared/testing/shop.ts'
import type { Client, SheetListener, SheetOptions } from '../client/client.ts'
import { pageWith } from '../ui/fake-page.ts'
import { type Content, fill, html } from '../ui/html.ts'
import { createLineSheet, type LineSheetDeps } from './line-sheet.ts'

test('a draft is deleted when everything that was typed in its sheet is deleted', async () => {
  const document = pageWith()
  vi.stubGlobal('FormData', (document.defaultView as Window & typeof globalThis).FormData)
  let listener: SheetListener | undefined
  const client = {
    state: shop({ tasks: [{ id: 'sweep', title: 'Sweep' }] }),
    page: { activeStore: 'main' },
    envelope: {} as { staffDrafts?: object },
    async persist(change: (envelope: object) => object) {
      client.envelope = change(client.envelope)
    },
    now: () => NOON,
    render() {},
    showModal(_title: string, body: Content, _submit: unknown, { input }: SheetOptions) {
      fill(document.body, html`<form id="modal-form">${body}</form>`)
      // The sheet lists its draft-saving listener last, so a new one added after it would break
      // this test.
      listener = input?.at(-1)
    },
  }
  const deps = { document, actorId: () => 'ana', cameraScan: () => false } as unknown as LineSheetDeps
  const sheet = createLineSheet(client as unknown as Client, deps)
  await sheet.open('task', 'sweep')
  const note = document.querySelector<HTMLInputElement>('[name="note"]') as HTMLInputElement
  async function draftsAfterTyping(text: string): Promise<number> {
    note.value = text
    listener?.run(note, new Event('input'))
    // Saves at once instead of waiting for the typing delay.
    await sheet.flush()
    return Object.keys(client.envelope.staffDrafts ?? {}).length
  }
  expect(await draftsAfterTyping('Done')).toBe(1)
  // An empty note makes the sheet blank, so its key is removed from the drafts.
  expect(await draftsAfterTyping('')).toBe(0)
})
