/*
 * Renders the dashboard to a string with a stub client and a summary computed from the given
 * state, then looks for item names and links in it. Both tests go through one helper, which
 * differs only by state and role.
 */
import { expect, test } from 'vitest'
import { report } from '../../shared/reports/summary.ts'
import type { Role } from '../../shared/schemas/roles.ts'
import type { State } from '../../shared/state/model.ts'
import { item, NOON, shop } from '../../shared/testing/shop.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { setLanguage } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { createDashboardUI } from './overview.ts'

/** The dashboard in the office, where the list of receipts is no page. */
function dashboard(state: State, roleId = 'owner'): string {
  setLanguage('en')
  const summary = report(state)
  const client = {
    state,
    page: createPageMemory(),
    money: String,
    now: () => NOON,
    render() {},
    toast() {},
    can: () => true,
    // Refusing this page makes the dashboard choose between the plain link to the till and no
    // link.
    canView: (page: string) => page !== 'sales',
    roleId: () => roleId,
    actor: () => 'owner',
  }
  const { pages } = createDashboardUI(client, {
    document: {} as Document,
    reports: {
      report: () => ({ value: summary, notice: '' }) as never,
      localReport: () => summary as never,
      salesRows: async () => [],
    },
    saleTable: () => html``,
  })
  return pages.dashboard().text
}

test('the dashboard leaves inactive items out of the low stock', () => {
  // Nine inactive items come before the tea, more than the six rows of the list. If they were
  // filtered after the cut, the tea would be missing.
  const old = Array.from({ length: 9 }, (_, at) => item(`old-${at}`, 5_000, { trackStock: true, active: false }))
  const state = shop({ items: [...old, item('tea', 5_000, { trackStock: true })] })
  // The lookahead counts a name only where a tag follows it directly.
  expect(dashboard(state).match(/(tea|old-\d)(?=<)/g)).toEqual(['tea'])
})

test('the dashboard links to all receipts only for roles that may read them', () => {
  // This role may see reports but has no permission for receipts, although it is based on the
  // manager.
  const books = { id: 'books', name: 'Books', base: 'manager', permissions: ['reports.view'], active: true }
  const state = shop({ roles: [books as Role] })
  expect(dashboard(state, 'manager')).toContain('?view=sales')
  expect(dashboard(state, 'books')).not.toContain('?view=sales')
})
