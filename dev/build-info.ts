import { execFileSync } from 'node:child_process'
import { RELEASE } from '../shared/wire/release.ts'
import type { BuildInfo } from '../web/device/updates/build-info.ts'

/** The operations that the client asks of the Android app; another number there means another app. */
const NATIVE_HASH = '5f0a1c3be8d24796'

function git(...words: string[]): string {
  try {
    return execFileSync('git', words, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] }).trim()
  } catch {
    return ''
  }
}

/** The same for the same source: a release that changes nothing is downloaded by nobody. */
export function writtenInfo(): BuildInfo {
  const [revision = '', seconds = ''] = git('log', '-1', '--format=%H %ct').split(' ')
  const { CLIENT_RELEASE } = process.env
  const release = CLIENT_RELEASE ? { versionCode: Number(CLIENT_RELEASE), versionName: `1.${CLIENT_RELEASE}` } : RELEASE
  return {
    ...release,
    ...(revision && { revision, builtAt: new Date(Number(seconds) * 1_000).toISOString().replace('.000', '') }),
    nativeHash: NATIVE_HASH,
  }
}
