import type { Client } from '../client/client.ts'
import { assertNotTraining } from '../device/assert-not-training.ts'
import type { Bridge } from '../device/hardware/bridge.ts'
import { t } from '../i18n.ts'
import { field } from '../ui/fields.ts'

interface SharedText {
  title: string
  text: string
  /** The message after the text was copied. */
  copied: string
  /** The title above the text if it has to be copied by hand. */
  heading: string
}

/**
 * Shares a text by the app, the browser's share sheet, the clipboard, or a sheet to copy it from. In browsers, pages
 * without HTTPS have only the last.
 */
export function createShareText(
  { showModal, toast }: Pick<Client, 'showModal' | 'toast'>,
  bridge: Pick<Bridge, 'native' | 'bridgeCall'>,
  device: Partial<Pick<Navigator, 'share' | 'clipboard'>>,
  page: Document,
) {
  /** Closing the share sheet counts as shared. */
  async function tryShare(title: string, text: string): Promise<boolean> {
    try {
      await device.share?.({ title, text })
      return device.share !== undefined
    } catch (error) {
      return (error as Error).name === 'AbortError'
    }
  }

  async function tryCopy(text: string): Promise<boolean> {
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
    if (await tryShare(title, text)) return
    if (await tryCopy(text)) {
      toast(copied)
      return
    }
    const attrs = { readonly: true, rows: 16 }
    const box = field('shared-text', t('receipt.share'), text, 'textarea', { full: true, attrs })
    showModal(heading, box, null, { footer: false, name: 'shared-text' })
  }
}

export type ShareText = ReturnType<typeof createShareText>
