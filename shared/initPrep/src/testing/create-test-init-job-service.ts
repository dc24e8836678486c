import type { InitJobService } from "../upload/init-job-service.ts";

/** The service of one test: it offers what the test answers for, and refuses the rest. */
export function createTestInitJobService(answers: Partial<InitJobService> = {}): InitJobService {
  return new Proxy(answers, {
    get: (known, operation: keyof InitJobService) =>
      known[operation] ??
      (async () => {
        throw new Error(`${operation} wasn't expected.`);
      }),
  }) as InitJobService;
}
