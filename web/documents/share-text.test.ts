/*
 * Checks which way a text takes out of the app: the share sheet, the clipboard, or a dialog to
 * copy it by hand. Fake navigators offer or refuse each way, and what the user gets to see tells
 * which one was taken. Training mode has to block them all.
 */
import { expect, test } from 'vitest'
import { createShareText } from './share-text.ts'

/**
 * The error's `name` decides the outcome: `AbortError` ends quietly, while `NotAllowedError` from
 * sharing falls back to the clipboard.
 */
const refuses = (name: string) => async () => {
  throw Object.assign(new Error(name), { name })
}
const takes = async () => undefined
const page = (dataset: object) => ({ documentElement: { dataset } }) as unknown as Document

test.each<[device: string, navigator: object, shown: string[]]>([
  ['sharing works', { share: takes, clipboard: { writeText: takes } }, []],
  ['share sheet closed', { share: refuses('AbortError'), clipboard: { writeText: takes } }, []],
  ['sharing fails', { share: refuses('NotAllowedError'), clipboard: { writeText: takes } }, ['copied']],
  ['only a clipboard', { clipboard: { writeText: takes } }, ['copied']],
  ['clipboard refused', { clipboard: { writeText: refuses('NotAllowedError') } }, ['by hand']],
  ['neither sharing nor a clipboard', {}, ['by hand']],
])(
  'shareText copies a text that can’t be shared, or shows it to be copied by hand: %s',
  async (_device, navigator, shown) => {
    // Toasts and dialog titles share one log, so `['copied']` also proves that no dialog followed
    // the toast.
    const log: string[] = []
    const client = { toast: (text: string) => log.push(text), showModal: (title: string) => log.push(title) }
    const bridge = { native: () => false, bridgeCall: () => undefined }
    const shareText = createShareText(
      client as unknown as Parameters<typeof createShareText>[0],
      bridge,
      navigator,
      page({}),
    )
    await shareText({ title: 'Receipt', text: 'Total: 1', copied: 'copied', heading: 'by hand' })
    expect(log).toEqual(shown)
  },
)

test('shareText refuses to share anything in training mode', async () => {
  const left: string[] = []
  // With `native` true, a text that slipped past the training check could reach the bridge, which
  // would record the call in `left`.
  const bridge = { native: () => true, bridgeCall: (name: string) => left.push(name) }
  const client = {} as Parameters<typeof createShareText>[0]
  const shareText = createShareText(client, bridge, {}, page({ training: 'on' }))
  await expect(shareText({ title: '', text: 'Total: 1', copied: '', heading: '' })).rejects.toThrow('Training mode')
  expect(left).toEqual([])
})
