/*
 * Follows scanned codes from key presses to their effect. Fake fields and timed key events show
 * when the listener takes a code out of a field, and when the text stays. Further tests cover
 * fields with a count time, card codes, repeated deliveries and the choice of scanner. The last
 * test sends codes through `routeScan` while the open sheet, the shift and the page change.
 */
import { expect, test } from 'vitest'
import { normalizeCardCode } from '../../shared/value/cards.ts'
import { createScanListener } from '../device/hardware/scan-listener.ts'
import { createScanSources } from '../device/hardware/scan-sources.ts'
import { fakeTill } from './fake-till.ts'
import { createScan } from './scan.ts'

/** Only as much of a page's fields as a scan's key presses need. */
function fieldOf(marks: string, value = '') {
  return {
    value,
    // A mark matches if the selector contains it as plain text, so marks must be spelled as the
    // listener's selectors spell them.
    matches: (selector: string) => marks.split(' ').some((mark) => selector.includes(mark)),
    closest: (selector: string): unknown => {
      // The form finds something inside it only for a field marked `beside-a-list`.
      if (selector === 'form') return { querySelector: () => (marks.includes('beside-a-list') ? {} : null) }
      return selector === '[data-scan-capture]' && marks.includes('data-scan-capture') ? {} : null
    },
    dispatchEvent: () => true,
  }
}

/**
 * Types the keys and then Enter, `gap` milliseconds apart: `8991` with a gap of 40 arrives at
 * 1000, 1040, 1080 and 1120, and Enter at 1160. `used` is what the receiver of the code answers.
 */
function typed(field: ReturnType<typeof fieldOf>, keys: string, gap: number, used = true) {
  const codes: string[] = []
  let swallowed = false
  // `push` returns the new length, which is above 0 here, so the answer is `used`.
  const listener = createScanListener({ onScan: (code) => codes.push(code) > 0 && used })
  ;[...keys, 'Enter'].forEach((key, at) => {
    const stop = () => {
      swallowed = true
    }
    const event = {
      key,
      target: field,
      timeStamp: 1000 + at * gap,
      preventDefault: stop,
      stopImmediatePropagation: stop,
    }
    listener.keydown(event as unknown as KeyboardEvent)
    // The character is added after the listener has run, as in a browser, where keydown comes
    // before the input. `lat` thus grows to `lat8991`, and only the listener can set it back.
    if (key.length === 1) field.value += key
  })
  return { codes, swallowed, left: field.value }
}

test.each([
  [
    'is scanned from a search field, whose own text stays',
    'input:not([type]) data-scan-capture',
    'lat',
    '8991',
    40,
    true,
    { codes: ['8991'], swallowed: true, left: 'lat' },
  ],
  [
    'stays in a search field if nothing uses it',
    'input:not([type]) data-scan-capture',
    '',
    '8991',
    40,
    false,
    { codes: ['8991'], swallowed: true, left: '8991' },
  ],
  [
    'isn’t scanned at the speed of a person',
    'input:not([type]) data-scan-capture',
    '',
    '8991',
    60,
    true,
    { codes: [], swallowed: false, left: '8991' },
  ],
  [
    'isn’t scanned if it has three characters',
    'input:not([type]) data-scan-capture',
    '',
    '899',
    40,
    true,
    { codes: [], swallowed: false, left: '899' },
  ],
  ['stays in a plain field', 'input:not([type])', '', '8991', 40, true, { codes: [], swallowed: true, left: '8991' }],
  [
    'is scanned from a note beside a list of goods',
    'textarea beside-a-list',
    'Rush',
    '8991',
    40,
    true,
    { codes: ['8991'], swallowed: true, left: 'Rush' },
  ],
  [
    'stays in a note beside a list of goods if nothing uses it',
    'textarea beside-a-list',
    '',
    '8991',
    40,
    false,
    { codes: ['8991'], swallowed: true, left: '8991' },
  ],
  [
    'is scanned from a dropdown beside a list of goods',
    'select',
    'toko',
    '8991',
    40,
    true,
    { codes: ['8991'], swallowed: true, left: 'toko' },
  ],
  [
    'isn’t scanned from a password field',
    '[type=password]',
    '',
    '8991',
    40,
    true,
    { codes: [], swallowed: false, left: '8991' },
  ],
])('a code typed with Enter %s', (_what, marks, before, keys, gap, used, expected) => {
  expect(typed(fieldOf(marks, before), keys, gap, used)).toEqual(expected)
})

test.each([
  ['the time at which it was counted', 'earlier'],
  ['the time of its stored draft', ''],
])('a scan into a counted quantity keeps %s', (_name, countedAt) => {
  const line = { dataset: { countedAt } }
  const field = {
    ...fieldOf('input:not([type]) data-scan-capture', '62'),
    // Returns the counted line for whatever is looked up, so that the listener finds its
    // `countedAt`.
    closest: () => line,
    dispatchEvent() {
      // Acts like a sheet that stamps the line whenever its quantity changes. Without being put
      // back, the time would end as `now` although the quantity is still 62.
      line.dataset.countedAt = 'now'
      return true
    },
  }
  typed(field, '8991', 40)
  expect([field.value, line.dataset.countedAt]).toEqual(['62', countedAt])
})

test('a card code may be typed in lower case and with dashes, but needs the right length', () => {
  // The first code has 12 characters without its dashes and is accepted. The others, with 5 and
  // 17, give null.
  const typed = ['ab12-cd34-ef56', '12345', '1'.repeat(17)]
  expect(typed.map(normalizeCardCode)).toEqual(['AB12CD34EF56', null, null])
})

test('a scan that is delivered twice counts once, and only the chosen scanner is used', () => {
  const heard: string[] = []
  const kept = new Map<string, string>()
  const store = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => void kept.set(key, text),
  }
  const sources = createScanSources({ onScan: (text) => heard.push(text) > 0, store, deviceId: () => 'till-1' })
  sources.accept({ text: 'one', eventId: 'e1' }, { source: 'hid' })
  // The same event id marks a second delivery, which is dropped. The bare `one` after it has no
  // id, so it counts as a new scan.
  sources.accept({ text: 'one', eventId: 'e1' }, { source: 'hid' })
  sources.accept('one', { source: 'hid' })
  sources.accept('twice', { source: 'integrated' })
  sources.setActive('integrated')
  // Once `integrated` is chosen, key presses are ignored. Before that, its own `twice` wasn't
  // heard.
  sources.accept('keys', { source: 'hid' })
  sources.accept('broadcast', { source: 'integrated' })
  sources.accept('x'.repeat(257), { source: 'camera' })
  expect(heard).toEqual(['one', 'one', 'broadcast'])
  expect(() => sources.setActive('nose')).toThrow('unknown scan source nose')
})

test('a scan goes to the basket or to the open counting sheet, and is refused with a reason elsewhere', () => {
  const till = fakeTill()
  // Gives the tea a barcode and a stock of one, so that its second scan must be refused.
  till.client.state.items = till.client.state.items.map((item) =>
    item.id === 'tea' ? { ...item, barcode: '8991', trackStock: true, stockByStore: { main: 1 } } : item,
  )
  // The fakes below read this object at each scan, so changing it between scans opens a sheet or
  // closes the shift.
  const open = { name: '', shift: true }
  const counted: string[] = []
  let syncCount = 0
  const network = { networkDown: () => false, sync: async () => void syncCount++ }
  // The empty envelope is enough to count as a till that is set up; without one, `routeScan`
  // returns false at once.
  const { routeScan } = createScan({ ...till.client, ...network, envelope: {} } as never, {
    basket: till.basket,
    bridge: { offers: () => false, bridgeCall: () => null },
    sheets: {
      isAside: () => false,
      modalOpen: () => open.name !== '',
      modalName: () => open.name,
      scanHandler: () => (open.name === 'count' ? (code) => counted.push(code) > 0 : undefined),
    },
    locked: () => false,
    needsShift: () => !open.shift,
    scheduleCart: () => undefined,
    tillShown: () => till.client.page.view === 'pos',
    store: undefined,
  })
  routeScan('8991')
  // Only one was in stock.
  routeScan('8991')
  routeScan('0000')
  // This sheet has a handler, which takes the code, so the basket stays as it is and no notice
  // appears. `checkout` has none and leads to the request to close it.
  open.name = 'count'
  routeScan('8991')
  open.name = 'checkout'
  routeScan('8991')
  Object.assign(open, { name: '', shift: false })
  routeScan('8991')
  // The shift is still closed here, but the page is checked first, so the notice is about the
  // page.
  till.page.view = 'sales'
  routeScan('8991')
  expect(till.page.basket.map(({ itemId, quantity }) => [itemId, quantity])).toEqual([['tea', 1]])
  expect(counted).toEqual(['8991'])
  // The office may have just created the item with the unknown code.
  expect(syncCount).toBe(1)
  expect(till.notices).toEqual([
    'Item scanned.',
    'Only 1 “tea” left in stock, already in the ticket.',
    'No item for code 0000',
    'Close the open dialog before scanning.',
    'Open the till before scanning.',
    'Scanning adds items on the till and on stock sheets (count, reception, transfer, stock report).',
  ])
})
