/** How long anybody waits for a package to be installed, in milliseconds. The installation itself goes on. */
export const installTimeout = 60_000
/** How long a plug-in may take to start, to read the configuration or to end, in milliseconds. */
export const pluginTimeout = 30_000
/** How often a request to the package registry is repeated, and after how many milliseconds. */
export const registryRetries = 1
export const registryRetryDelay = 500
/** How long the registry may take for one answer, in milliseconds. */
export const registryTimeout = 30_000
/** How long a plug-in's event stream waits before it connects again, in milliseconds: at first and at most. */
export const reconnectDelay = 1000
export const reconnectDelayMost = 30_000
