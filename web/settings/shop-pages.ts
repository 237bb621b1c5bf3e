/*
 * Defines the settings pages for general details, stock, receipts, cash and loyalty as objects
 * whose titles, summaries and bodies are worked out when they are drawn. All of them are form
 * pages: plain fields wait for the Save button, while rows from `settingSwitch` carry the mark
 * that applies them at once. Fields bear the names of their settings, because the form code looks
 * up stored values and defaults by field name. The logo is kept in a hidden input, with `showLogo`
 * and `clearLogo` looking after its preview.
 */
import { DEFAULT_DENOMINATIONS } from '../../shared/schemas/settings.ts'
import type { Client } from '../client/client.ts'
import type { FieldListener } from '../client/screen.ts'
import { formatNumber, isLanguage, LANGUAGE_NAMES, languageOptions, t, translator } from '../i18n.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { attributes, html, type Markup } from '../ui/html.ts'
import { ghost, textButton } from '../ui/kit.ts'
import { QUANTITY_OPTIONS } from '../ui/number-field.ts'
import { settingSwitch } from './settings-form.ts'
import type { SettingsPage, SettingsPages } from './settings-page.ts'

/**
 * Used for the input's name, the call of `pickPhoto` and the listener's selector, which have to
 * agree.
 */
const LOGO_FIELD = 'logoDataUrl'

/** Settings of the whole business: its name, stock, receipts, cash drawers and loyalty points. */

interface ShopDeps {
  /** Asks for a picture, and writes it into the field of that name. */
  pickPhoto(name: string): unknown
  /** Rules of the active store for bills and tips. */
  storeBillGroup(): Markup
  tipGroup(): Markup
}

/** Shows a picture that was chosen but not saved yet. */
function showLogo(field: HTMLInputElement): void {
  // Looks only inside the field's own block. Without a block or a picture, nothing happens.
  const picture = field.closest('.photo-field')?.querySelector('img')
  if (picture) Object.assign(picture, { src: field.value, hidden: !field.value })
}

/**
 * Empties the field in the form and sends nothing. The stored logo isn't touched until the form is
 * saved.
 */
function clearLogo(button: HTMLElement): void {
  const block = button.closest('.photo-field')
  const picture = block?.querySelector('img')
  const field = block?.querySelector('input')
  // Hidden by hand, because setting an input's `value` from code fires no `input` event, so
  // `showLogo` wouldn't run.
  if (picture) picture.hidden = true
  if (field) field.value = ''
}

export function createShopPages(client: Pick<Client, 'state' | 'hidden'>, deps: ShopDeps) {
  // Read anew at each call, since the page objects outlive a single drawing and a kept copy would
  // go stale.
  const settings = () => client.state.settings

  const general: SettingsPage = {
    icon: 'general',
    // A function, so that the title follows the language in use when the page is drawn.
    title: () => t('settings.tab.general'),
    summary: () => settings().businessName,
    form: true,
    // The switch for negative stock sits in the same form as the other fields, but
    // `submittedFields` passes over it, so Save doesn't send it a second time.
    body() {
      const { businessName, address, phone, currency } = settings()
      return [
        fieldGroup(
          t('office.group.business'),
          [
            field('businessName', t('settings.businessName'), businessName, 'text', {
              required: true,
              full: true,
              attrs: { maxlength: 120 },
            }),
            field('address', t('common.address'), address, 'text', { full: true, attrs: { maxlength: 300 } }),
            field('phone', t('common.phone'), phone, 'tel', { attrs: { maxlength: 40 } }),
            field('currency', t('settings.currency'), currency, 'select', { options: ['IDR'] }),
          ],
          { help: t('settings.businessHelp') },
        ),
        fieldGroup(
          t('office.group.stock'),
          settingSwitch(settings(), 'allowNegativeStock', {
            label: t('settings.negativeStock'),
            help: t('settings.negativeStockHelp'),
          }),
        ),
      ]
    },
  }

  const stock: SettingsPage = {
    icon: 'stock',
    title: () => t('office.group.stock'),
    form: true,
    body() {
      // `costing` may be missing. The fallback has to equal the one in `DEFAULT_VALUES`: if that
      // said 'average', saving an untouched form would send 'standard' as a change.
      const { lowStockThreshold, costing = 'standard' } = settings()
      const modes = (['standard', 'average'] as const).map((id) => ({ id, name: t(`stockcard.costing.${id}`) }))
      return fieldGroup('', [
        field('lowStockThreshold', t('inventory.threshold'), lowStockThreshold, 'number', {
          ...QUANTITY_OPTIONS,
          min: 0,
          full: true,
          help: t('stockcard.thresholdHelp'),
        }),
        field('costing', t('stockcard.costing'), costing, 'select', {
          options: modes,
          full: true,
          help: t('settings.costingHelp'),
        }),
      ])
    },
  }

  const receipt: SettingsPage = {
    icon: 'receipt',
    title: () => t('office.page.receipt'),
    summary() {
      const { receiptLanguage } = settings()
      // A value that isn't a known language is shown as the device's language.
      return isLanguage(receiptLanguage) ? LANGUAGE_NAMES[receiptLanguage] : t('lang.device')
    },
    form: true,
    // The logo's input, picture and buttons must stay together in one `.photo-field`, because
    // `showLogo` and `clearLogo` find their elements through that block.
    body() {
      const { receiptLanguage, receiptFooter, logoDataUrl, reviewUrl, reviewTitle, receiptTemplate } = settings()
      // Placeholders appear in the receipt's language, while labels and help keep the language of
      // the screen. It follows the stored choice, so another language picked in the form has no
      // effect on them until it is saved and the page is drawn again.
      const receiptText = translator(receiptLanguage)
      return [
        fieldGroup(t('office.group.receiptText'), [
          field('receiptFooter', t('settings.footer'), receiptFooter, 'textarea', {
            placeholder: receiptText('receipt.footerDefault'),
            full: true,
            help: t('settings.footerHelp'),
            attrs: { maxlength: 500 },
          }),
          field('receiptLanguage', t('settings.receiptLanguage'), receiptLanguage, 'select', {
            options: [{ id: '', name: t('lang.device') }, ...languageOptions()],
            full: true,
            help: t('settings.receiptLanguageHelp'),
          }),
        ]),
        fieldGroup(
          t('office.group.logo'),
          html`<div class="photo-field full"><input type="text" hidden name="${LOGO_FIELD}" value="${logoDataUrl}" aria-label="${t('settings.logo')}">
          <img data-photo-preview="${LOGO_FIELD}" ${attributes({ src: logoDataUrl, hidden: !logoDataUrl, alt: t('settings.logo') })}>
          <div class="wrap">${ghost(t('settings.addLogo'), 'receipt-logo', { icon: 'camera' })}${textButton(t('qris.remove'), 'receipt-logo-clear')}</div></div>`,
        ),
        fieldGroup(t('office.group.review'), [
          field('reviewUrl', t('settings.reviewUrl'), reviewUrl, 'url', { full: true, attrs: { maxlength: 2000 } }),
          field('reviewTitle', t('settings.reviewTitle'), reviewTitle, 'text', {
            placeholder: receiptText('receipt.reviewTitleDefault'),
            full: true,
            attrs: { maxlength: 200 },
          }),
        ]),
        fieldGroup(
          t('settings.template'),
          field('receiptTemplate', t('settings.template'), receiptTemplate, 'textarea', {
            full: true,
            help: t('settings.templateHelp'),
            attrs: { maxlength: 20_000 },
          }),
        ),
      ]
    },
  }

  const cash: SettingsPage = {
    icon: 'cash',
    title: () => t('office.page.cash'),
    summary: () => t(settings().showExpectedAtClose ? 'office.sub.expectedShown' : 'office.sub.blindClose'),
    form: true,
    // The tip group is left out if tips are hidden for this shop, and `deps.tipGroup` isn't called
    // then. The group for bills is asked for either way.
    body() {
      // If no denominations are stored, the defaults fill the field. Saving then sends them, since
      // a stored empty list differs from the list that is read. Amounts are written with grouped
      // digits and joined by commas, a form that `readDenominations` takes back: '100.000, 50.000'
      // gives [100000, 50000].
      const { cashDenominations } = settings()
      return [
        fieldGroup(t('office.group.shift'), [
          settingSwitch(settings(), 'requireShift', {
            label: t('settings.requireShift'),
            help: t('settings.requireShiftHelp'),
          }),
          settingSwitch(settings(), 'personalShifts', {
            label: t('settings.personalShifts'),
            help: t('settings.personalShiftsHelp'),
          }),
          settingSwitch(settings(), 'showExpectedAtClose', {
            label: t('settings.showExpectedAtClose'),
            help: t('settings.showExpectedAtCloseHelp'),
          }),
        ]),
        fieldGroup(
          t('shift.denominations'),
          field(
            'cashDenominations',
            t('settings.cashDenominations'),
            (cashDenominations.length ? cashDenominations : DEFAULT_DENOMINATIONS)
              .map((amount) => formatNumber(amount))
              .join(', '),
            'text',
            { full: true, help: t('settings.cashDenominationsHelp') },
          ),
        ),
        !client.hidden('settings', 'tips') && deps.tipGroup(),
        deps.storeBillGroup(),
      ]
    },
  }

  const loyalty: SettingsPage = {
    icon: 'loyalty',
    title: () => t('office.page.loyalty'),
    summary() {
      // A missing or unreadable rate becomes 0 and counts as off, so the summary can't show 'NaN'.
      const rate = Number(settings().loyaltyRate) || 0
      return rate ? t('office.sub.loyaltyOn', { rate: formatNumber(rate) }) : t('office.sub.loyaltyOff')
    },
    form: true,
    body() {
      // The rate may be a fraction, in steps down to a millionth and up to 100. The value of
      // points goes in whole steps and has no upper limit here.
      const { loyaltyRate, pointsValue } = settings()
      return fieldGroup('', [
        field('loyaltyRate', t('settings.loyaltyRate'), loyaltyRate, 'number', {
          min: 0,
          max: 100,
          step: 0.000001,
          money: false,
          full: true,
          help: t('settings.loyaltyRateHelp'),
        }),
        field('pointsValue', t('settings.pointsValue'), pointsValue, 'number', {
          min: 0,
          step: 1,
          full: true,
          help: t('settings.pointsValueHelp'),
        }),
      ])
    },
  }

  // `satisfies` checks the keys and pages but keeps the exact type, so users of `pages` still know
  // which ones are present and that they aren't null.
  const pages = { general, stock, receipt, cash, loyalty } satisfies Partial<SettingsPages>
  return {
    pages,
    actions: { 'receipt-logo': () => deps.pickPhoto(LOGO_FIELD), 'receipt-logo-clear': clearLogo },
    input: [{ in: 'page:settings', on: `[name="${LOGO_FIELD}"]`, run: showLogo }] satisfies readonly FieldListener[],
  }
}
