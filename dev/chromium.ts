import { type Browser, chromium } from 'playwright-core'

/** The browser of this machine, without a window; `CHROMIUM` names one that is elsewhere. */
export function launchChromium(): Promise<Browser> {
  return chromium.launch({ executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium', args: ['--no-sandbox'] })
}
