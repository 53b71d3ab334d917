/** Prints the tests that passed on a retry, with their first error. Vitest's own reporter hides most of them. */
export default class {
  /** @param {readonly import('vitest/node').TestModule[]} files */
  onTestRunEnd(files) {
    for (const { children, project, relativeModuleId } of files) {
      for (const test of children.allTests('passed')) {
        const [error] = test.result().errors ?? [];
        if (!error) continue;
        const { logger } = project.vitest;
        logger.error(`Passed on a retry: ${relativeModuleId} > ${test.fullName}`);
        logger.printError(error, { project });
      }
    }
  }
}
