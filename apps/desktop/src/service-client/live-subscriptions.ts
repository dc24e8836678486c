import { describeError } from "@orvane/forgebay-core/describe-error";
import { DESKTOP_INIT_VIEWER_FUNCTIONS } from "@orvane/forgebay-core/init-contract/viewer-functions";
import type { AccountConnection } from "./account-connection.ts";
import type { BackendConnection, ConnectionState, LiveHandle } from "./backend-connection.ts";
import { LOG_TAG } from "./log-tag.ts";

export interface LiveConsumer<Value> {
  onUpdate(value: Value): void;
  /** Called when the query fails. The subscription goes on. */
  onError?(error: Error): void;
}

export interface LiveSubscription<Value> {
  unsubscribe(): void;
  /** The last value seen. Read it once after subscribing: a value that was already there reaches no `onUpdate`. */
  getCurrentValue(): Value | undefined;
}

export interface LiveSubscriptionOperations {
  subscribeInstancePorts(
    request: { instanceId: string } & LiveConsumer<unknown[]>,
  ): Promise<LiveSubscription<unknown[]>>;
  /** Follows the state of the connection in use. After an account switch, that is the new account's connection. */
  subscribeToConnectionState(
    request: Pick<LiveConsumer<ConnectionState>, "onUpdate">,
  ): Promise<LiveSubscription<ConnectionState>>;
  subscribeDesktopInitJobProgress(
    request: { jobId: string; projectFingerprint: string; projectId: string } & LiveConsumer<unknown>,
  ): Promise<LiveSubscription<unknown>>;
  subscribeComputerRequests(
    request: { computerId: string } & LiveConsumer<unknown>,
  ): Promise<Pick<LiveSubscription<unknown>, "unsubscribe">>;
}

type Open<Value> = (
  connection: BackendConnection,
  onValue: (value: Value) => void,
  onError: (error: Error) => void,
) => LiveHandle<Value>;

interface LiveRecord {
  bind(connection: BackendConnection): void;
  end(): void;
}

/** Subscriptions that belong to the service client: they move along when its connection is replaced. */
export function createLiveSubscriptions(use: AccountConnection["use"]): {
  operations: LiveSubscriptionOperations;
  rebindActiveSubscriptions(connection: BackendConnection): void;
  endAll(): void;
} {
  const computerRequests = new Set<LiveRecord>();
  const instancePorts = new Set<LiveRecord>();
  const connectionStates = new Set<LiveRecord>();
  const initJobs = new Set<LiveRecord>();
  const kinds = [computerRequests, instancePorts, connectionStates, initJobs];

  const operations: LiveSubscriptionOperations = {
    subscribeInstancePorts: ({ instanceId, ...consumer }) =>
      subscribe(
        instancePorts,
        consumer,
        liveQuery("glimmetDaemonPorts:listForInstance", { instanceId }, (ports) => (ports ?? []) as unknown[]),
      ),
    subscribeToConnectionState: (consumer) =>
      subscribe(connectionStates, consumer, (connection, onValue) => connection.watchState(onValue)),
    async subscribeDesktopInitJobProgress({ jobId, projectFingerprint, projectId, ...consumer }) {
      const args = {
        jobId: requireId(jobId, "job id"),
        projectFingerprint: requireId(projectFingerprint, "project fingerprint"),
        projectId: requireId(projectId, "project id"),
      };
      return subscribe(initJobs, consumer, liveQuery(DESKTOP_INIT_VIEWER_FUNCTIONS.getProgress, args, orNull));
    },
    async subscribeComputerRequests({ computerId, ...consumer }) {
      const query = liveQuery("computerAccess:pendingForComputer", { computerId }, orNull);
      const { unsubscribe } = await subscribe(computerRequests, consumer, query);
      return { unsubscribe };
    },
  };

  return {
    operations,
    rebindActiveSubscriptions(connection) {
      for (const records of kinds) for (const record of records) record.bind(connection);
    },
    endAll() {
      for (const records of kinds) {
        for (const record of records) record.end();
        records.clear();
      }
    },
  };

  async function subscribe<Value>(
    records: Set<LiveRecord>,
    consumer: LiveConsumer<Value>,
    open: Open<Value>,
  ): Promise<LiveSubscription<Value>> {
    const record = createRecord(consumer, open);
    await use((connection) => {
      record.bind(connection);
      records.add(record);
    });
    return {
      unsubscribe() {
        records.delete(record);
        record.end();
      },
      getCurrentValue: record.getCurrentValue,
    };
  }
}

function createRecord<Value>({ onError, onUpdate }: LiveConsumer<Value>, open: Open<Value>) {
  let handle: LiveHandle<Value> | null = null;
  /** Counts bindings, to ignore late values of an earlier one: they may belong to another account. */
  let binding = 0;
  let currentValue: Value | undefined;

  return {
    bind(connection: BackendConnection) {
      end();
      const own = binding;
      handle = open(
        connection,
        (value) => {
          if (own !== binding) return;
          currentValue = value;
          tell(onUpdate, value);
        },
        (error) => {
          if (own === binding && onError) tell(onError, error);
        },
      );
      const held = handle.read();
      if (held !== undefined) currentValue = held;
    },
    end,
    getCurrentValue: () => currentValue,
  };

  function end(): void {
    binding++;
    handle?.end();
    handle = null;
  }
}

/** The connection calls its listeners one after the other: an error in one would keep the rest from being called. */
function tell<Value>(listener: (value: Value) => void, value: Value): void {
  try {
    listener(value);
  } catch (error) {
    console.error(LOG_TAG, "live value listener failed", { error: describeError(error) });
  }
}

function liveQuery<Value>(name: string, args: object, normalize: (value: unknown) => Value): Open<Value> {
  return (connection, onValue, onError) => {
    const query = connection.watchQuery(name, args, (value) => onValue(normalize(value)), onError);
    return {
      end: query.end,
      read() {
        const held = query.read();
        return held === undefined ? undefined : normalize(held);
      },
    };
  };
}

function orNull(value: unknown): unknown {
  return value ?? null;
}

function requireId(value: string, description: string): string {
  const id = value.trim();
  if (!id) throw new Error(`Desktop init progress subscription requires a ${description}.`);
  return id;
}
