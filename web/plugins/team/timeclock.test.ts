import { expect, test } from 'vitest'
import { command, NOON, run, shop } from '../../../shared/testing/shop.ts'
import type { Client } from '../../client/client.ts'
import { createTimeclockUI } from './timeclock.ts'

test('the timesheet lists all employees once the chosen one was deleted', () => {
  const clockIn = (actor: string) => command('staff.clock.in', { storeId: 'main' }, { actor })
  const state = run(shop(), clockIn('ana'), clockIn('owner'))
  const client = {
    state: { ...state, staff: state.staff.filter(({ id }) => id !== 'ana') },
    page: { activeStore: 'main' },
    role: () => 'owner',
    actor: () => 'owner',
    now: () => NOON,
    render() {},
  } as unknown as Client
  const { pages, change } = createTimeclockUI(client, { document: {} as Document } as never)
  change[0]?.run({ value: 'ana' } as HTMLInputElement)
  const entries = pages.timeclock().text.matchAll(/data-tc-action="correct" data-id="(\w+)"/g)
  expect(new Set([...entries].map(([, id]) => id)).size).toBe(2)
})
