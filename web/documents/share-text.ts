import type { Client } from '../client/client.ts'
import { assertNotTraining } from '../device/assert-not-training.ts'
import type { Bridge } from '../device/hardware/bridge.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'

interface SharedText {
  title: string
  text: string
  /** What the till says once the text is in the clipboard. */
  copied: string
  /** Over the text where it has to be copied by hand. */
  heading: string
}

/** Out of the till by whatever the device has. An address without encryption has neither a share sheet nor a clipboard. */
export function createShareText(
  { showModal, toast }: Pick<Client, 'showModal' | 'toast'>,
  bridge: Pick<Bridge, 'native' | 'bridgeCall'>,
  device: Partial<Pick<Navigator, 'share' | 'clipboard'>>,
  page: Document,
) {
  /** A share sheet that is closed again is no failure. */
  async function hasShared(title: string, text: string): Promise<boolean> {
    try {
      await device.share?.({ title, text })
      return device.share !== undefined
    } catch (error) {
      return (error as Error).name === 'AbortError'
    }
  }

  async function hasCopied(text: string): Promise<boolean> {
    try {
      await device.clipboard?.writeText(text)
      return device.clipboard !== undefined
    } catch {
      return false
    }
  }

  return async function shareText({ title, text, copied, heading }: SharedText): Promise<void> {
    assertNotTraining(page)
    if (bridge.native()) {
      bridge.bridgeCall('share', text)
      return
    }
    if (await hasShared(title, text)) return
    if (await hasCopied(text)) {
      toast(copied)
      return
    }
    const attrs = { readonly: true, rows: 16 }
    const box = field('shared-text', t('receipt.share'), text, 'textarea', { full: true, attrs })
    showModal(heading, box, null, { footer: false, name: 'shared-text' })
  }
}

export type ShareText = ReturnType<typeof createShareText>
