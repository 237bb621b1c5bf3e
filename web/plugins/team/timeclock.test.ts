/*
 * Checks the time clock page and its settings against a stub client. The page tests change what
 * the page depends on, the staff list or the clock, after a filter or week was chosen, and then
 * draw it again. The settings test submits the form from inside a fake `showModal` and looks at
 * the command that results.
 */
import { expect, test, vi } from 'vitest'
import { command, NOON, run, shop } from '../../../shared/testing/shop.ts'
import type { Client, SubmitHandler } from '../../client/client.ts'
import { formWith } from '../../ui/fake-page.ts'
import type { Content } from '../../ui/html.ts'
import { openClockSettings } from './clock-settings.ts'
import { createTimeclockUI } from './timeclock.ts'

test('the timesheet lists all employees once the chosen one was deleted', () => {
  const clockIn = (actor: string) => command('staff.clock.in', { storeId: 'main' }, { actor })
  const state = run(shop(), clockIn('ana'), clockIn('owner'))
  // Ana is gone from the staff, but her time entry stays in the state.
  const client = {
    state: { ...state, staff: state.staff.filter(({ id }) => id !== 'ana') },
    page: { activeStore: 'main' },
    role: () => 'owner',
    actor: () => 'owner',
    now: () => NOON,
    render() {},
  } as unknown as Client
  // A document without `defaultView` starts no timer for the clock.
  const { pages, change } = createTimeclockUI(client, { document: {} as Document } as never)
  change[0]?.run({ value: 'ana' } as HTMLInputElement)
  const entries = pages.timeclock().text.matchAll(/data-tc-action="correct" data-id="(\w+)"/g)
  // A set, because an entry may have more than one button. Had the filter still held Ana's id, the
  // two entries wouldn't both be listed.
  expect(new Set([...entries].map(([, id]) => id)).size).toBe(2)
})

test('the settings of the time clock send only what was edited, so that a colleague’s changes stay', async () => {
  const command = vi.fn()
  let saved: unknown
  const showModal = (_title: string, body: Content, submit: SubmitHandler) => {
    const form = formWith(body)
    form.querySelector('[name="start-ana"]')?.setAttribute('value', '07:30')
    // Kept so that the test can wait for the submission, which `openClockSettings` doesn't hand
    // back.
    saved = submit(form)
  }
  const client = { state: shop(), command, showModal, closeModal() {}, render() {}, toast() {} }
  openClockSettings(client as unknown as Client)
  await saved
  expect(command).toHaveBeenCalledWith('staff.clock.config', { selfie: {}, plannedStart: { ana: '07:30' } })
})

test('the timesheet goes on to the new week after somebody returned from an earlier one', () => {
  let now = '2027-01-03T04:00:00.000Z'
  const client = {
    state: shop(),
    page: { activeStore: 'main' },
    role: () => 'owner',
    actor: () => 'owner',
    now: () => now,
    render() {},
  } as unknown as Client
  const { pages, actions } = createTimeclockUI(client, { document: {} as Document } as never)
  // 3 January 2027 is a Sunday, so this goes from the week of 28 December to that of the 21st and
  // back. The next day is a Monday, and the page has to move on by itself.
  for (const shift of ['-7', '7']) actions.timeclock({ dataset: { tcAction: 'week', shift } } as never)
  now = '2027-01-04T04:00:00.000Z'
  expect(pages.timeclock().text).toContain('04 Jan – 10 Jan 2027')
})
