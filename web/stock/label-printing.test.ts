/*
 * Runs label printing against the simulated Android bridge, with the real queue, printers and
 * bridge code in between. `print` submits jobs through `hardware`, which stores them as
 * `hwIntents` in the envelope; `android.tick()` then has to run before the papers can be counted.
 * The fake client holds the envelope in a variable, so the test can read what was queued.
 */
import { expect, test } from 'vitest'
import { createAndroid } from '../../dev/android/bridge.ts'
import type { Label } from '../../shared/stock/labels.ts'
import type { Envelope } from '../device/envelope.ts'
import { createBridge } from '../device/hardware/bridge.ts'
import { createHardware } from '../device/hardware/hardware.ts'
import { createPrinters } from '../device/hardware/printers.ts'
import { t } from '../i18n.ts'
import { createLabelPrinting } from './label-printing.ts'

const label: Label = {
  itemId: 'tea',
  variantId: null,
  name: 'Tea',
  variantName: '',
  priceText: 'Rp 10',
  barcode: '2000000000015',
  sku: '',
  store: '',
}

// On `thermal58` a label takes (30 + 2) mm × 8 = 256 dots. 15,000 dots would hold 58 of them, but
// a job ends at 50, so 120 labels make 50 + 50 + 20.
test('many labels are sent to the label printer in several jobs, without a cut in between', async () => {
  const events = new EventTarget()
  const android = createAndroid({ events })
  const bridge = createBridge(android)
  const page = Object.assign(new EventTarget(), {
    defaultView: events,
    visibilityState: 'visible',
  }) as unknown as Document
  let [envelope, ids] = [{ hwIntents: [], state: { settings: {} } } as unknown as Envelope, 0]
  const toasts: string[] = []
  const client = {
    // A getter, because `persist` replaces the envelope: a plain property would go on showing the
    // first, empty one.
    get envelope() {
      return envelope
    },
    get state() {
      return envelope.state
    },
    async persist(next: unknown) {
      envelope = (next as (before: Envelope) => Envelope)(envelope)
    },
    t,
    now: () => new Date(0).toISOString(),
    // Counts up, so the ids expected below are predictable.
    uid: () => `run-${++ids}`,
    toast: (text: string) => void toasts.push(text),
  }
  const none = () => undefined
  const hardware = createHardware(client, { bridge, page, preferences: undefined, onChange: none, scanned: none })
  const printers = createPrinters(client, hardware, bridge.offers)
  const print = createLabelPrinting(client, { page, bridge, hardware, printers })

  await print(Array(120).fill(label), { preset: 'thermal58', labelStock: true })
  const sent = envelope.hwIntents?.map(({ source, profileId, destination }) => [source.id, profileId, destination])
  // All three ids start with `run-1`, as a batch takes one uid and adds the job's number. The
  // profile ends in `nocut` because `labelStock` is true.
  expect(sent).toEqual([1, 2, 3].map((job) => [`run-1-${job}`, 'labels-384-nocut', 'labels']))
  android.tick()
  // The name appears once in the text of each label, so the matches count labels per paper.
  expect(android.papers.map(({ text }) => text.match(/Tea/g)?.length)).toEqual([50, 50, 20])
  // One message for the whole batch, not one per job.
  expect(toasts).toEqual([t('hw.toast.queued')])
  await expect(print([label], { preset: 'a4', labelStock: true })).rejects.toThrow(t('labels.a4Console'))
})
