import { SERVICE_ADDRESSES } from '../settings/service-addresses.ts'

/** The release feed's "latest" folder; empty where the publisher has set none. */
export const UPDATE_FEED_URL: string = SERVICE_ADDRESSES.updateFeed
export const UPDATE_POLICY_URL = UPDATE_FEED_URL && `${UPDATE_FEED_URL}/update-policy.json`

/** Holds the components that are downloaded on demand and not carried by the installer. */
export const RUNTIME_FEED_URL = UPDATE_FEED_URL.replace(/\/latest$/, '/runtime-latest')
export const RUNTIME_INDEX_FILENAME = 'runtime.json'

/** A release's own copy never changes, so that the next release can't come between a download and its check. */
export function versionedManifestUrl(version: string): string {
  return `${UPDATE_FEED_URL.replace(/\/latest$/, '')}/${encodeURIComponent(version)}/latest.yml`
}
