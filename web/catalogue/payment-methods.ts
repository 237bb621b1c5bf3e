/*
 * Describes the form for payment methods and supplies what stands above their list: an offer to
 * add missing presets and a warning about regulated surcharges. Both are worked out from
 * `client.state` each time `head` runs, so they disappear on the next render once they no longer
 * apply. The QRIS image takes its own path: a hidden input holds its reference, the photo actions
 * work on that field, and `read` copies it into the record on saving.
 */
import { regulatedSurcharges } from '../../shared/sale/payment-rules.ts'
import { PAYMENT_PRESETS, type PaymentMethod, type PaymentType } from '../../shared/schemas/payment-methods.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { formValues } from '../ui/forms.ts'
import { attributes, html, type Markup } from '../ui/html.ts'
import { payIcon, uiIcon } from '../ui/icons.ts'
import { ghost, listRow, textButton } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import type { EntityForm } from './entity-forms.ts'

/** Payment methods of the shop, and presets that are common in the country. */

const IMAGE_FIELD = 'qrImage'

/**
 * Starts the choice of a photo for the form field of that name. The name is also in
 * `data-photo-preview`, which ties the preview image to the input.
 */
export interface PaymentMethodsDeps {
  pickPhoto(name: string): unknown
}

/**
 * Only the parts of the client used here, so a caller can pass a smaller object.
 */
type MethodsClient = Pick<Client, 'state' | 'role' | 'command' | 'render' | 'toast' | 'mediaSrc'>

export function createPaymentMethods(client: MethodsClient, { pickPhoto }: PaymentMethodsDeps) {
  // QRIS is a proper name and is the same in each language, so it has no translation key. `other`
  // shares the common word, and the rest have a key under `schema`.
  function typeName(type: PaymentType): string {
    if (type === 'qris') return 'QRIS'
    return type === 'other' ? t('common.other') : t(`schema.${type}`)
  }

  /** Image of the shop's printed QRIS code, which the till shows full screen. */
  function qrisImageField(image: string): Markup {
    // The image element is drawn even without an image, only hidden, so that a preview can appear
    // later without redrawing the form.
    const imageAttrs = attributes({ src: client.mediaSrc(image), hidden: !image, alt: t('qris.image') })
    // Only for owners: another code would redirect the shop's money.
    const buttons =
      client.role() === 'owner' &&
      html`<div class="wrap">${ghost(t('qris.upload'), 'qris-photo', { icon: 'camera' })}${textButton(t('qris.remove'), 'qris-photo-clear')}</div>`
    // The hidden input is there for each role, while the buttons are not. A save by someone who
    // isn't an owner therefore carries the stored image along instead of losing it.
    return html`<div class="photo-field full"><p>${t('qris.image')}</p>
      <input type="hidden" name="${IMAGE_FIELD}" value="${image}"><img data-photo-preview="${IMAGE_FIELD}" ${imageAttrs}>
      ${buttons}
      <small class="field-help">${t('qris.imageHelp')}</small></div>`
  }

  const paymentMethods = (): EntityForm => ({
    label: t('schema.paymentMethod'),
    plural: t('schema.payments'),
    icon: ({ type }) => payIcon(String(type)),
    fields: [
      { name: 'name', label: t('common.name'), options: { required: true, full: true } },
      {
        name: 'type',
        label: t('common.type'),
        type: 'select',
        options: {
          options: (['cash', 'qris', 'card', 'transfer', 'ewallet', 'other', 'account'] as const).map((id) => ({
            id,
            name: typeName(id),
          })),
        },
      },
      {
        name: 'surchargePercent',
        label: t('schema.surcharge'),
        type: 'number',
        options: { min: 0, max: 100, step: 0.01, help: t('schema.surchargeHelp') },
      },
      { name: 'active', label: t('common.active'), type: 'checkbox' },
    ],
    // A method without an image gives an empty string here, not the text `undefined`.
    extraContent: (row) => qrisImageField(String(row[IMAGE_FIELD] ?? '')),
    // The image isn't one of the `fields`, so it is taken from the form by name. Without this line
    // a new or removed image would not reach the record.
    read: (record, form) => ({ ...record, [IMAGE_FIELD]: formValues(form)[IMAGE_FIELD] }),
  })

  function missingPresets(): PaymentMethod[] {
    // The id alone isn't enough: a shop may have made the same method by hand under another id.
    // Names are compared without case, so `CASH` counts as `Cash`.
    const isExisting = (preset: PaymentMethod) =>
      client.state.paymentMethods.some(
        ({ id, name }) => id === preset.id || name.toLowerCase() === preset.name.toLowerCase(),
      )
    return PAYMENT_PRESETS.filter((preset) => !isExisting(preset))
  }

  function presetsRow(): Markup | false {
    if (!missingPresets().length) return false
    return listRow({ leading: uiIcon('plus'), title: t('payment.addPresets'), action: 'seed-payment-presets' })
  }

  /** Lists methods with a surcharge that the law no longer allows. */
  function surchargeNotice(): Markup | false {
    // Which surcharges count is decided in `regulatedSurcharges`; this only lists them, each with
    // a button that opens the method for editing.
    const methods = regulatedSurcharges(client.state.paymentMethods)
    const line = ({ id, name, surchargePercent }: PaymentMethod) =>
      html`<p>${name} +${surchargePercent ?? 0}% ${textButton(t('common.edit'), 'edit-entity', {
        id,
        attrs: { 'data-entity': 'paymentMethods' },
      })}</p>`
    return methods.length > 0 && notice(html`${t('payment.surchargeFlagged')}${methods.map(line)}`, 'error')
  }

  async function seedPresets(): Promise<void> {
    // Works the list out again at the press instead of keeping the one from drawing, so methods
    // added in between are not imported twice.
    const rows = missingPresets()
    if (!rows.length) return
    // Waits for the import before drawing and reporting. If the command fails, neither happens.
    await client.command('entity.import', { entity: 'paymentMethods', rows }, { entity: 'paymentMethods' })
    client.render()
    client.toast(t('payment.presetsAdded', { count: rows.length }))
  }

  // Changes only the form: the stored image stays until the form is saved. The hidden input is the
  // first input of the block, so `querySelector` finds it, and the preview keeps its address but
  // is no longer shown.
  function clearPhoto(button: HTMLElement): void {
    const block = button.closest('.photo-field')
    const input = block?.querySelector('input')
    const preview = block?.querySelector('img')
    if (input) input.value = ''
    if (preview) preview.hidden = true
  }

  // The keys of `actions` are the action names given to the buttons and the row above, so both
  // sides must change together.
  return {
    paymentMethods,
    /** Shown above the list. */
    head: () => [presetsRow(), surchargeNotice()],
    actions: {
      'seed-payment-presets': seedPresets,
      'qris-photo': () => pickPhoto(IMAGE_FIELD),
      'qris-photo-clear': clearPhoto,
    },
  } satisfies Screen & Record<string, unknown>
}
