import { access } from './access.ts'
import { accounts } from './accounts.ts'
import { cash } from './cash.ts'
import { catalogue } from './catalogue.ts'
import { core } from './core.ts'
import { device } from './device.ts'
import { documents } from './documents.ts'
import { payments } from './payments.ts'
import { plugins } from './plugins.ts'
import { reports } from './reports.ts'
import { sale } from './sale.ts'
import { server } from './server.ts'
import { setup } from './setup.ts'
import { staff } from './staff.ts'
import { stock } from './stock.ts'
import { tickets } from './tickets.ts'

/** The files of refusals, a subject each: a code, and what the user reads when it is raised. */
export const ERROR_TEXTS = [
  access,
  accounts,
  cash,
  catalogue,
  core,
  device,
  documents,
  payments,
  plugins,
  reports,
  sale,
  server,
  setup,
  staff,
  stock,
  tickets,
] as const

type KeysOf<Rows> = Rows extends unknown ? Extract<keyof Rows, string> : never

type CodeOf<Key> = Key extends `error.${infer Code}` ? Code & Uppercase<Code> : never

/** A code without its text doesn't compile. */
export type ErrorCode = CodeOf<KeysOf<(typeof ERROR_TEXTS)[number]>>
