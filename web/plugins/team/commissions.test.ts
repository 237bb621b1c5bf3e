/*
 * Tests the sheet of commissions by its buttons: what it shows, what it sends and what it refuses.
 * `openSheet` keeps the last body given to the modal as text in `sheet`, and collects commands in
 * a spy. The preview survives between presses, as it does for a user, so the order of the presses
 * matters.
 */
import { expect, test, vi } from 'vitest'
import type { State } from '../../../shared/state/model.ts'
import { command, NOON, run, shop } from '../../../shared/testing/shop.ts'
import type { Client } from '../../client/client.ts'
import { t } from '../../i18n.ts'
import { fakeForm } from '../../ui/fake-form.ts'
import { formWith } from '../../ui/fake-page.ts'
import { html } from '../../ui/html.ts'
import { createCommissionsUI } from './commissions.ts'

/** The sheet of commissions in a demo shop. `press` presses a button there with the given days. */
function openSheet(state: State) {
  // Shared with the client by reference, so a test can switch stores while the sheet is open.
  const page = { activeStore: 'main' }
  const opened = { sheet: '', page }
  const command = vi.fn()
  const client = {
    state,
    envelope: { demo: true },
    page,
    role: () => 'owner',
    // Noon on 3 January in Bali, so the periods up to 2 January contain no unfinished day.
    now: () => '2027-01-03T04:00:00Z',
    money: String,
    uid: () => 'statement',
    toast: () => undefined,
    command,
    showModal: (_title: string, body: unknown) => {
      opened.sheet = String(body)
    },
  }
  let form = {}
  const document = { querySelector: () => form } as unknown as Document
  const { actions } = createCommissionsUI(client as unknown as Client, { document })
  const press = (commissionAction: string, to: string, adjustment = {}) => {
    // Each press gets a fresh form with just these fields. Without `isConnected`, a preview would
    // be dropped as if the sheet had been closed.
    form = Object.assign(fakeForm({ from: '2027-01-01', to, ...adjustment }), { isConnected: true })
    return actions.commission({ dataset: { commissionAction } } as unknown as HTMLElement)
  }
  return Object.assign(opened, { actions, command, press })
}

test('the commissions of a store don’t show the preview of another store', async () => {
  const opened = openSheet(shop())
  await opened.press('preview', '2027-01-02')
  expect(opened.sheet).toContain('Validate the statement')
  opened.page.activeStore = 'beach'
  opened.actions['commissions-open']()
  expect(opened.sheet).not.toContain('Validate the statement')
})

test('after its days were changed, a statement of commissions is shown again before it is validated', async () => {
  const opened = openSheet(shop())
  await opened.press('preview', '2027-01-02')
  // The last day differs from the preview, so this press calculates again rather than sending, and
  // the typed reason has to survive the redraw.
  await opened.press('validate', '2027-01-01', { adjReason: 'Uniform' })
  expect(opened.command).not.toHaveBeenCalled()
  expect(opened.sheet).toContain('value="Uniform"')
  await opened.press('validate', '2027-01-01')
  expect(opened.command.mock.calls[0]?.[1]).toMatchObject({ to: '2027-01-01' })
})

test('the commissions of a period with receipts that only the server has are refused offline', async () => {
  const form = formWith(html`<input name="from" value="2020-01-01"><input name="to" value="2020-01-31">`)
  form.id = 'modal-form'
  // The history on the device starts at `NOON`, after the days that the form asks for, so a local
  // calculation would miss receipts.
  const client = {
    state: shop({ history: { partial: true, from: NOON } }),
    page: { activeStore: 'main', presses: 0 },
    networkDown: () => true,
    errorText: String,
  }
  const { actions } = createCommissionsUI(client as never, { document: form.ownerDocument })
  const button = { dataset: { commissionAction: 'preview' } } as unknown as HTMLElement
  await expect(actions.commission(button)).rejects.toThrow(t('plugin.team.commission.unavailable'))
})

test('the last commission of a member who left can be adjusted', async () => {
  const lines = [{ itemId: 'coffee', quantity: 1 }]
  const sold = run(
    shop(),
    command('team.commission.rule', { id: 'all', name: 'All', effectiveFrom: '2027-01-01', type: 'percent', value: 5 }),
    command(
      'sale.complete',
      { lines, payments: [{ methodId: 'cash', amount: 25_000 }] },
      { actor: 'ana', at: '2027-01-01T04:00:00.000Z' },
    ),
  )
  // Ana sold something and was switched off afterwards: she is missing from the active staff, and
  // gets into the choice through her row in the preview.
  const left = { ...sold, staff: sold.staff.map((member) => ({ ...member, active: member.id !== 'ana' })) }
  const opened = openSheet(left)
  await opened.press('preview', '2027-01-02')
  expect(opened.sheet).toMatch(/<option value="ana"[^>]*>Ana/)
})

test('a commission rule for a category and an item names both, since it applies to all of them', () => {
  const targets = { categoryIds: ['drinks'], itemIds: ['cake'] }
  const rule = { id: 'r', name: 'Bar', effectiveFrom: '2027-01-01', type: 'percent', value: 5, ...targets }
  const opened = openSheet(run(shop(), command('team.commission.rule', rule)))
  opened.actions['commissions-open']()
  // The list of rules comes with the sheet, so no preview is needed here.
  expect(opened.sheet).toMatch(/1 items.*1 categories/)
})
