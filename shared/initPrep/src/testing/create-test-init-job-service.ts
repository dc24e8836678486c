import type { InitJobService } from "../upload/init-job-service.ts";

/** A fake service with the operations that the test gives it. All others throw. */
export function createTestInitJobService(answers: Partial<InitJobService> = {}): InitJobService {
  return new Proxy(answers, {
    get: (known, operation: keyof InitJobService) =>
      known[operation] ??
      (async () => {
        throw new Error(`${operation} wasn't expected.`);
      }),
  }) as InitJobService;
}
