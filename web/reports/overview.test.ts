import { expect, test } from 'vitest'
import { report } from '../../shared/reports/summary.ts'
import { item, NOON, shop } from '../../shared/testing/shop.ts'
import { createPageMemory } from '../client/page-memory.ts'
import { setLanguage } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { createDashboardUI } from './overview.ts'

test('the dashboard leaves inactive items out of the low stock', () => {
  setLanguage('en')
  const old = Array.from({ length: 9 }, (_, at) => item(`old-${at}`, 5_000, { trackStock: true, active: false }))
  const state = shop({ items: [...old, item('tea', 5_000, { trackStock: true })] })
  const summary = report(state)
  const client = {
    state,
    page: createPageMemory(),
    money: String,
    now: () => NOON,
    render() {},
    toast() {},
    can: () => true,
    canView: () => true,
    roleId: () => 'owner',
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
  const names = pages.dashboard().text.match(/(tea|old-\d)(?=<)/g)
  expect(names).toEqual(['tea'])
})
