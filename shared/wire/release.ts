/** The release of this client. Its number grows with each one that shops get. */
export const RELEASE = { versionCode: 1440, versionName: '1.1440' } as const
