import { expect, test } from 'vitest'
import type { State } from '../../state/model.ts'
import { savedRow } from '../../testing/entities.ts'
import { command, item, refusal, run, shop } from '../../testing/shop.ts'

const tcp = { type: 'tcp', host: '10.0.0.9' }
const zones = ['terrace']

test.each<[change: object, detail: string]>([
  [{ target: 'printer', printer: { type: 'usb' } }, 'STATION_PRINTER_LOCAL: data.printer: '],
  [{ target: 'printer+screen' }, 'STATION_PRINTER_INVALID: data.printer: a printer target needs its printer'],
  [{ printer: { type: 'tcp' } }, 'STATION_PRINTER_INVALID: data.printer.host: a network printer needs its address'],
  [{ replaces: 'grill', zoneIds: zones }, 'STATION_REPLACES_INVALID: data.replaces: a station cannot replace itself'],
  [{ replaces: 'pass', zoneIds: zones }, 'STATION_UNKNOWN: data.replaces: unknown station "pass"'],
  [{ replaces: 'bar' }, 'STATION_REPLACES_INVALID: data.zoneIds: name the zones where this station replaces bar'],
  [{ replaces: 'bar', zoneIds: zones, kind: 'expo' }, 'STATION_REPLACES_INVALID: data.replaces: the pass does not'],
  [{ replaces: 'bar', zoneIds: zones, target: 'printer', printer: tcp }, 'passed'],
  [{ printer: { type: 'bluetooth' } }, 'passed'],
])('saving a station with %j: %s', (change, detail) => {
  expect(refusal(() => savedRow(shop(), 'stations', { id: 'grill', name: 'Grill', ...change }))).toContain(detail)
})

test('the stations of an item must exist, and duplicates are removed', () => {
  const route = (stationIds: unknown) => () =>
    savedRow(shop(), 'items', { id: 'tea', ext: { production: { stationIds } } })?.ext
  expect(route(['bar', 'kitchen', 'bar'])()).toEqual({ production: { stationIds: ['bar', 'kitchen'] } })
  expect(route([])()).toEqual({ production: { stationIds: [] } })
  expect(refusal(route(['grill']))).toBe('STATION_UNKNOWN: data.ext.production.stationIds[0]: unknown station "grill"')
  expect(refusal(route(Array(9).fill('bar')))).toContain('INVALID_ARRAY')
})

test('a station can’t be deleted while items, categories, options or stations use it', () => {
  const removeBar = command('entity.delete', { id: 'bar' }, { entity: 'stations' })
  const settings = { plugins: { production: { enabled: true } } } as unknown as State['settings']
  const routed = { production: { stationIds: ['bar'] } }
  const using: Array<Partial<State>> = [
    { items: [item('tea', 15_000, { ext: routed })] },
    { categories: [{ id: 'hot', name: 'Hot', ext: routed }] },
    { modifierGroups: [{ id: 'milk', name: 'Milk', options: [], stationIds: ['bar'] }] },
    {
      stations: ['kitchen', 'bar', 'grill'].map((id) => ({ id, name: id, ...(id === 'grill' && { replaces: 'bar' }) })),
    },
  ]
  for (const more of using)
    expect(refusal(() => run(shop({ settings, ...more }), removeBar))).toContain('STATION_IN_USE')
  expect(refusal(() => run(shop({ settings }), removeBar))).toContain('passed')
})
