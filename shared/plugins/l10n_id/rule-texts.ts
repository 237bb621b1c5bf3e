import { type TextRows, untranslated } from '../../core/texts.ts'

/** Texts that the rules use. They have a file of their own, since tills load the other texts later than the rules. */
export const ruleTexts = {
  // On receipts, in Indonesian whatever the language
  'plugin.l10n_id.ppn.invoice': untranslated('Faktur Pajak Sederhana'),
  'plugin.l10n_id.ppn.npwp': untranslated('NPWP {npwp}'),
  'plugin.l10n_id.ppn.row': untranslated('PPN {rate}%: {amount}'),
  'plugin.l10n_id.ppn.rowIncluded': untranslated('Termasuk PPN {rate}%: {amount}'),
  'plugin.l10n_id.meterai.receipt': untranslated('Bea meterai diperlukan (e-meterai {amount})'),

  // In the daily summary, on the exemption threshold
  'plugin.l10n_id.threshold.title': {
    en: 'PBJT turnover threshold',
    id: 'Batas omzet PBJT',
    fr: 'Seuil d’exonération PBJT',
  },
  'plugin.l10n_id.threshold.reached': {
    en: 'Turnover {month}: {turnover}, at or above the {threshold} threshold ({regency}).',
    id: 'Omzet {month}: {turnover}, mencapai batas {threshold} ({regency}).',
    fr: 'CA {month} : {turnover}, seuil de {threshold} atteint ({regency}).',
  },
  'plugin.l10n_id.threshold.taxed': {
    en: 'This shop already charges PBJT.',
    id: 'Toko ini sudah memungut PBJT.',
    fr: 'Cette boutique facture déjà la PBJT.',
  },
  'plugin.l10n_id.threshold.untaxed': {
    en: 'This shop charges no PBJT yet: check its obligation with the Bapenda.',
    id: 'Toko ini belum memungut PBJT: periksa kewajibannya dengan Bapenda.',
    fr: 'Cette boutique ne facture pas encore de PBJT : vérifiez l’obligation auprès du Bapenda.',
  },
  'plugin.l10n_id.threshold.noSwitch': {
    en: 'Taxes are never switched automatically; the owner decides.',
    id: 'Pajak tidak pernah diubah otomatis; pemilik yang memutuskan.',
    fr: 'Aucune taxe n’est changée automatiquement ; le propriétaire décide.',
  },
} satisfies TextRows
