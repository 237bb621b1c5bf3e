import { t } from '../i18n.ts'
import type { Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { listRow } from '../ui/kit.ts'

const ROWS: ReadonlyArray<readonly [id: 'profiles' | 'configExport' | 'configImport', icon: IconName, action: string]> =
  [
    ['profiles', 'tiles', 'profile-open'],
    ['configExport', 'download', 'config-export'],
    ['configImport', 'upload', 'config-import'],
  ]

/** The ways to set up a store at once, as the settings list them. */
export const setupRows = (): Markup[] =>
  ROWS.map(([id, icon, action]) =>
    listRow({ leading: uiIcon(icon), title: t(`cus.${id}.title`), subtitle: t(`cus.${id}.state`), action }),
  )
