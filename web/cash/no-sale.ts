import { findById } from '../../shared/core/validate.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { requiredText } from '../shell/form-check.ts'
import { reasonField } from '../shell/reason.ts'

const MAX_REASON_LENGTH = 120

type NoSaleClient = Pick<Client, 'state' | 'page' | 'command' | 'showModal' | 'closeModal' | 'showError'>

/** Records that the drawer is opened without a sale, with a reason if the shop asks for one, and then opens it. */
export function createNoSale(client: NoSaleClient) {
  return async function noSaleOpening(openDrawer: () => unknown): Promise<void> {
    const storeId = client.page.activeStore
    const record = async (reason?: string) => {
      await client.command('drawer.open', { origin: 'no_sale', storeId, ...(reason && { reason }) })
      await openDrawer()
    }
    if (!findById(client.state.stores, storeId)?.noSaleReasonRequired) return record()
    const submit = (form: HTMLFormElement) => {
      const reason = requiredText(form, 'reason', 'error.REASON_REQUIRED')
      client.closeModal()
      record(reason).catch(client.showError)
    }
    client.showModal(t('drawer.noSaleTitle'), reasonField(t('drawer.reason'), { longest: MAX_REASON_LENGTH }), submit, {
      kind: 'sheet',
      submit: t('drawer.open'),
      name: 'no-sale',
      autofocus: '[name="reason"]',
    })
  }
}
