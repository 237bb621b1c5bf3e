import { isPlainObject, type PlainObject } from '../../../shared/core/validate.ts'
import type { ActionTable, Client, OpensSheets } from '../../client/client.ts'
import { t } from '../../i18n.ts'
import { field, fieldGroup } from '../../ui/fields.ts'
import { formValues } from '../../ui/forms.ts'
import type { Markup } from '../../ui/html.ts'
import { listGroup, listRow, statusLine } from '../../ui/kit.ts'
import type { Hardware } from './hardware.ts'
import type { Printers } from './printers.ts'
import type { ScanSource, ScanSources } from './scan-sources.ts'

/** Selects the scanner of this device, and sets up a terminal's built-in one. */

interface ScannerChoiceDeps {
  hardware: Pick<Hardware, 'available'>
  printers: Pick<Printers, 'scannerConfig' | 'saveScanner'>
  sources: Pick<ScanSources, 'sources' | 'active' | 'setActive'>
}

type ChoiceClient = Pick<Client, OpensSheets>

const MAX_LENGTH = 120

export function createScannerChoice(client: ChoiceClient, { hardware, printers, sources }: ScannerChoiceDeps) {
  function sourceRow(id: ScanSource): Markup {
    const isActive = id === sources.active()
    return listRow({
      title: t(`scan.source.${id}`),
      subtitle: t(`scan.source.${id}.help`),
      trailing: isActive && statusLine(t('scan.source.active')),
      action: 'scan-source',
      id,
      ...(isActive && { attrs: { 'aria-current': 'true' } }),
    })
  }

  const section = (): Markup =>
    fieldGroup(t('scan.sectionTitle'), listGroup(sources.sources().map(sourceRow)), { help: t('scan.sectionNote') })

  /** Empty on a device without a built-in scanner. */
  function config(): PlainObject {
    const { scanner } = printers.scannerConfig()
    return isPlainObject(scanner) && isPlainObject(scanner.config) ? scanner.config : {}
  }

  function selectSource(source: string): void {
    sources.setActive(source)
    client.render()
    client.toast(t('scan.saved'))
  }

  function editScanner(): void {
    const { action, textExtra, symbologyExtra } = config()
    const text = (name: string, label: string, value: unknown, more = {}) =>
      field(name, label, String(value ?? ''), 'text', { full: true, attrs: { maxlength: MAX_LENGTH }, ...more })
    const fields = [
      text('action', t('scan.action'), action, { required: true, help: t('scan.actionHelp') }),
      text('textExtra', t('scan.textExtra'), textExtra, { required: true }),
      text('symbologyExtra', t('scan.symbologyExtra'), symbologyExtra),
    ]
    const submit = (form: HTMLFormElement) => {
      printers.saveScanner({ source: 'integrated', ...formValues(form) })
      client.closeModal()
      selectSource('integrated')
    }
    client.showModal(t('scan.integratedTitle'), fields, submit, {
      kind: 'sheet',
      submit: t('common.save'),
      name: 'scanner',
    })
  }

  const actions: ActionTable = {
    'scan-source'({ dataset }) {
      const source = dataset.id ?? ''
      if (hardware.available() && source === 'integrated') {
        editScanner()
        return
      }
      // Only apps with a built-in scanner have this setting.
      if (hardware.available() && printers.scannerConfig().scanner) printers.saveScanner({ ...config(), source })
      selectSource(source)
    },
  }
  return { section, actions }
}
