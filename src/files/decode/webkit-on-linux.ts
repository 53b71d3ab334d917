/** Whether this is WebKit on Linux, whose streaming decoder has bugs that Safari doesn't have. */
export const isWebKitOnLinux = /Linux.*AppleWebKit(?!.*Chrom)/.test(globalThis.navigator?.userAgent ?? '');
