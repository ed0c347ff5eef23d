import { SERVICE_ADDRESSES } from '../settings/service-addresses.ts'

/** The release feed's "latest" folder; empty where the publisher has set none. */
export const UPDATE_FEED_URL: string = SERVICE_ADDRESSES.updateFeed

/** Holds the components that are downloaded on demand and not carried by the installer. */
export const RUNTIME_FEED_URL = UPDATE_FEED_URL.replace(/\/latest$/, '/runtime-latest')
export const RUNTIME_INDEX_FILENAME = 'runtime.json'
