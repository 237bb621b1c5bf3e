/*
 * Sends labels to paper by one of three routes, chosen anew at each print: the hardware queue if
 * it is available, else the app's direct print call, else the browser's dialog. The first two
 * split the labels with `thermalJobs`, which throws for a sheet preset; the browser route builds
 * one hidden element with all pages and leaves it in the document. Errors are thrown to the
 * caller, while success and printer warnings are shown as toasts.
 */
import { printerConfig } from '../../shared/documents/paper.ts'
import type { Label } from '../../shared/stock/labels.ts'
import type { Client } from '../client/client.ts'
import { type Bridge, callApp } from '../device/hardware/bridge.ts'
import type { Hardware } from '../device/hardware/hardware.ts'
import type { Printers } from '../device/hardware/printers.ts'
import { t } from '../i18n.ts'
import { fill, html, raw } from '../ui/html.ts'
import {
  LABEL_CSS,
  LABEL_PRESETS,
  type LabelOptions,
  type LabelPresetId,
  pageSize,
  printSheetHTML,
  thermalJobs,
} from './label-layout.ts'

/** Prints labels with the app's queue, the app's own print function, or the browser's dialog. */

export interface LabelPrintingDeps {
  page: Document
  bridge: Pick<Bridge, 'native' | 'bridgeCall'>
  hardware: Pick<Hardware, 'available' | 'submit'>
  printers: Pick<Printers, 'labelProfile'>
}

export interface LabelSettings extends LabelOptions {
  preset: LabelPresetId
  /** The roll is pre-cut: the printer neither feeds nor cuts. */
  labelStock: boolean
}

/**
 * Used both as the element's id and in `PRINT_CSS`, which hides or shows the element by it.
 */
const PRINT_ID = 'print-labels'

/** Labels are hidden on screen; in print, nothing else is on the page. */
const PRINT_CSS = `@media screen{#${PRINT_ID}{display:none}}@media print{html #${PRINT_ID}{display:block!important}}.lbl-page{page:labels;break-after:page}.lbl-page:last-child{break-after:auto}`

export function createLabelPrinting(client: Pick<Client, 'state' | 'uid' | 'toast'>, deps: LabelPrintingDeps) {
  const { page, bridge, hardware, printers } = deps

  // Submits the jobs one after another, so they enter the queue in label order. If one submission
  // fails, the later ones are not made and the toast doesn't appear.
  async function queueLabels(labels: readonly Label[], { preset, ...options }: LabelSettings): Promise<void> {
    // One id for the batch: its jobs become `<batch>-1`, `<batch>-2` and so on, which keeps them
    // distinct and shows that they belong together.
    const batch = client.uid()
    for (const [index, { payload, widthDots }] of thermalJobs(labels, preset, options).entries()) {
      // The title counts the labels of the whole batch, not those of this job. The second argument
      // of `labelProfile` asks for a cut, so pre-cut rolls pass false.
      await hardware.submit({
        kind: 'label',
        id: `${batch}-${index + 1}`,
        label: t('hw.label.labels', { count: labels.length }),
        destination: 'labels',
        profileId: printers.labelProfile(widthDots, !options.labelStock),
        payload,
      })
    }
    client.toast(t('hw.toast.queued'))
  }

  function printNative(labels: readonly Label[], { preset, ...options }: LabelSettings): void {
    // A warning doesn't stop the remaining jobs. If several jobs warn, the last text is the one
    // shown.
    let warningText = ''
    for (const { payload, widthDots } of thermalJobs(labels, preset, options)) {
      // The preset's width replaces the one from the settings. `cut` is overridden for pre-cut
      // rolls; otherwise the configured value stays.
      const printer = { ...printerConfig(client.state.settings), widthDots, ...(options.labelStock && { cut: false }) }
      const { warning } = callApp(bridge, 'print', 'printer.failed', { ...payload, printer })
      if (warning) warningText = String(warning)
    }
    if (warningText) client.toast(warningText, { error: true })
    else client.toast(t('labels.sent', { count: labels.length }))
  }

  function printBrowser(labels: readonly Label[], { preset, ...options }: LabelSettings): void {
    // Removes the last receipt and the last labels: what is left from an earlier print could come
    // out with this one, and the id must be unique.
    for (const id of ['print-receipt', PRINT_ID]) page.getElementById(id)?.remove()
    const paper = page.createElement('div')
    paper.id = PRINT_ID
    paper.dataset.preset = preset
    paper.setAttribute('aria-hidden', 'true')
    // The named page `labels` is what `.lbl-page` refers to. For `thermal58` its size is 48mm
    // 30mm, one label without the gap; for `a4` it is A4 with 24 labels.
    const styles = `@page labels{size:${pageSize(preset)};margin:0}${PRINT_CSS}${LABEL_CSS}`
    fill(paper, html`<style>${raw(styles)}</style>${printSheetHTML(labels, preset, options)}`)
    page.body.append(paper)
    client.toast(t('labels.opened', { count: labels.length }))
    // The labels stay until something else is printed: iPads draw them again once a printer is chosen.
    page.defaultView?.print()
  }

  return async function printLabels(labels: readonly Label[], settings: LabelSettings): Promise<void> {
    // Comes before the choice of a route, so a sheet preset in the app gets this message whether
    // or not the queue is available.
    if (bridge.native() && LABEL_PRESETS[settings.preset].kind === 'sheet') throw new Error(t('labels.a4Console'))
    if (hardware.available()) await queueLabels(labels, settings)
    else if (bridge.native()) printNative(labels, settings)
    else printBrowser(labels, settings)
  }
}
