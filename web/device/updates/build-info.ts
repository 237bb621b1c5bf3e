/** What the build wrote into this client of itself. */
export interface BuildInfo {
  versionCode?: number
  versionName?: string
  /** Of the source, where it is known. */
  revision?: string
  /** When that was written. */
  builtAt?: string
  /** The native code of the Android app that it was built for. */
  nativeHash?: string
}

declare const BUILD_INFO: BuildInfo | undefined

/** Empty where nobody built it. */
export const buildInfo = async (): Promise<BuildInfo> => (typeof BUILD_INFO === 'undefined' ? {} : BUILD_INFO)
