/*
 * Checks the order of steps when a chat message is submitted: record first, then open WhatsApp.
 * The fake client keeps the submit handler instead of showing a sheet, and the test calls it with
 * a form that holds a phone number.
 */
import { expect, test, vi } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import type { SubmitHandler } from '../client/client.ts'
import { pageWith, stubGlobalPage } from '../ui/fake-page.ts'
import { html } from '../ui/html.ts'
import { createChatSheet } from './whatsapp.ts'

test('a WhatsApp chat opens only after its message was recorded', async () => {
  const page = pageWith(html`<form><input name="phone" value="0812 3456 7890"></form>`)
  stubGlobalPage(page)
  vi.stubGlobal('FormData', page.defaultView?.FormData)
  const form = page.querySelector('form') as HTMLFormElement
  let submit: SubmitHandler | null = null
  const client = {
    state: shop(),
    command: vi.fn(),
    toast: () => undefined,
    showModal: (_title: string, _body: unknown, handler: SubmitHandler | null) => {
      submit = handler
    },
  }
  const openExternal = vi.fn()
  const chatSheet = createChatSheet(client as never, page, openExternal)
  const record = vi.fn(async () => undefined)
  chatSheet({ title: '', text: 'Hi', mark: 'data-text', customerId: null, record, onOpened: () => undefined })

  vi.useFakeTimers()
  // The promise is not awaited yet, because it can't finish until the fake clock moves.
  const sent = (submit as SubmitHandler | null)?.(form)
  await vi.advanceTimersByTimeAsync(0)
  // The record has resolved by now, but withinTap still holds back the address. One more second is
  // enough to release it.
  expect([record.mock.calls.length, openExternal.mock.calls.length]).toEqual([1, 0])
  await vi.advanceTimersByTimeAsync(1_000)
  vi.useRealTimers()
  await sent
  expect(openExternal).toHaveBeenCalledOnce()
})
