import type { Reporter } from 'vitest/node';

/** Lists the tests that passed only on a retry at the end of a run, with the errors of their failed attempts. */
export const retriedTests: Reporter = {
  onTestRunEnd(modules) {
    const retried = modules
      .flatMap((module) => [...module.children.allTests('passed')])
      .filter((test) => test.diagnostic()?.flaky);
    if (retried.length === 0) return;
    console.warn(`\nPassed only when tried anew: ${retried.length}`);
    for (const test of retried) {
      console.warn(`\n${test.module.relativeModuleId} > ${test.fullName}`);
      for (const { stack, message } of test.result().errors ?? []) console.warn(stack ?? message);
    }
  },
};
