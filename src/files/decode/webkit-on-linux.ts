/** WebKit as Linux has it: its streaming decoder has faults that Safari's has not. */
export const isWebKitOnLinux = /Linux.*AppleWebKit(?!.*Chrom)/.test(globalThis.navigator?.userAgent ?? '');
