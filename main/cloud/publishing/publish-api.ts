/*
 * Makes the cloud requests of publishing and connecting, and checks the answers before others
 * build on them. Each method forms a path and a body from the stored record, sends them through
 * the given session function, and compares the answer with that record. Failures leave as publish
 * errors with a code that fits the step. Requests that change something carry an idempotency key
 * taken from the record, so repeating one after a crash depends on the record being saved
 * beforehand.
 */
import {
  isCloudRepository,
  REPOSITORY_TARGET_CONTRACT_HEADER,
  REPOSITORY_TARGET_CONTRACT_VERSION,
} from '#shared/cloud/cloud-address.ts';
import { createPublishError, type CloudPublishErrorCode } from '#shared/cloud/publish-error.ts';
import { codeOf } from '#shared/coded-error.ts';
import { fieldsOf, usableText, type Fields } from '#shared/fields.ts';
import { statusOf, type CloudRequest, type RequestCloudApi } from '../account/cloud-api.ts';
import { mapCloudMutationError } from './publish-failure.ts';
import { PROJECT_ID_PATTERN } from './publish-requests.ts';

/** Of an operation that has a project, or connects with one. */
interface ProjectOperation {
  /** Also the key by which the service does each change only once. */
  readonly operation_id: string;
  readonly api_base_url: string;
  /**
   * Null until a project is known; the paths below need it set, as null would leave an empty
   * segment.
   */
  readonly project_id: string | null;
}

interface NewProject extends ProjectOperation {
  readonly organization_id: string;
  readonly project_name: string;
}

export interface IssuedCredential {
  readonly id: string;
  readonly username: string;
  readonly remoteUrl: string;
}

/** The requests of publishing and connecting. Whatever is answered has been checked. */
export interface CloudPublishApi {
  /** Answers its id. */
  createProject(record: NewProject): Promise<string>;
  issueCredential(
    record: ProjectOperation & { readonly secret_ref: string | null },
    secret: string,
  ): Promise<IssuedCredential>;
  /** False when the project may still be there: it holds something, or the service says nothing about it to this account. */
  abandonEmptyProject(record: ProjectOperation): Promise<boolean>;
  revokeCredential(record: ProjectOperation & { readonly credential_id: string | null }): Promise<void>;
  /**
   * Takes no operation id, because it changes nothing and so needs no idempotency key.
   */
  verifyProjectAccess(record: Omit<ProjectOperation, 'operation_id'>): Promise<void>;
}

/**
 * Stands in when the credential answer carries no usable username.
 */
const CLOUD_GIT_USERNAME = 'f-bhhprela-fxnuv';
const CONTRACT = { [REPOSITORY_TARGET_CONTRACT_HEADER]: REPOSITORY_TARGET_CONTRACT_VERSION };

export function createCloudPublishApi(requestSessionApi: RequestCloudApi): CloudPublishApi {
  const post = (body: object, headers: Readonly<Record<string, string>>) => ({
    method: 'POST',
    headers,
    body: JSON.stringify(body),
  });
  const once = ({ operation_id }: ProjectOperation) => ({ 'Idempotency-Key': operation_id });
  const pathOf = ({ project_id }: Pick<ProjectOperation, 'project_id'>) =>
    `/projects/${encodeURIComponent(project_id ?? '')}`;

  // Maps every failure to the caller's code at once. Deleting and revoking call the session
  // function themselves, because they must look at the raw status before it is mapped.
  async function send(
    { api_base_url }: Pick<ProjectOperation, 'api_base_url'>,
    apiPath: string,
    init: CloudRequest,
    code: CloudPublishErrorCode,
    message: string,
  ): Promise<Fields> {
    try {
      return fieldsOf(await requestSessionApi(api_base_url, apiPath, init));
    } catch (error) {
      throw mapCloudMutationError(code, message, error);
    }
  }

  return Object.freeze<CloudPublishApi>({
    async createProject(record) {
      const code = 'PROJECT_CREATE_FAILED';
      // Whoever asks again must use the same words.
      const { organization_id, project_name } = record;
      // Built from the record alone, so a repeat after a restart sends the same body under the
      // same key.
      const payload = { org_id: organization_id, name: project_name, description: null };
      const call = post(payload, once(record));
      const project = await send(record, '/projects/', call, code, 'Unable to create the Cloud Project.');
      const id = usableText(project['id']) ?? '';
      // The id ends up in request paths and in the expected remote path, so a malformed one is
      // stopped here, before it can be saved.
      if (!PROJECT_ID_PATTERN.test(id)) {
        throw createPublishError(code, 'Cloud returned an invalid Project identity.');
      }
      // A well-formed id is not enough: a project of another organization is refused too.
      if (project['org_id'] === organization_id) return id;
      throw createPublishError(code, 'Cloud returned a Project in a different organization.');
    },

    async issueCredential(record, secret) {
      const target = { kind: 'project_root', project_id: record.project_id };
      // The first secret has the id of the operation; each later one is another request.
      const key = { 'Idempotency-Key': record.secret_ref ?? record.operation_id };
      const call = post({ target, mode: 'rw', credential: secret }, { ...key, ...CONTRACT });
      const message = 'Unable to issue the Project Git credential.';
      const path = `${pathOf(record)}/git-credentials`;
      const answer = await send(record, path, call, 'CREDENTIAL_FAILED', message);
      const remote = fieldsOf(answer['remote']);
      const id = usableText(answer['id']);
      // Id, mode and target must all fit. A credential for another project, or one that is not
      // 'rw', is refused before its address is even looked at.
      if (id === null || answer['mode'] !== 'rw' || !isWholeProject(remote['target'], record)) {
        throw createPublishError('CREDENTIAL_FAILED', 'Cloud returned an invalid Git credential response.');
      }
      return {
        id,
        username: usableText(remote['username']) ?? CLOUD_GIT_USERNAME,
        remoteUrl: validateCanonicalCloudGitRemoteUrl(remote['url'], record),
      };
    },

    async abandonEmptyProject(record) {
      const message = 'Unable to delete the empty Cloud Project. Finish cleanup to retry.';
      const path = `${pathOf(record)}/initialization/abandon`;
      try {
        await requestSessionApi(record.api_base_url, path, post({}, once(record)));
      } catch (error) {
        // Both cases mean that it may remain, which is an answer and not a failure. Other errors
        // are thrown, so that the cleanup can be tried again.
        if (codeOf(error) === 'initialization_not_abandonable' || statusOf(error) === 404) return false;
        throw mapCloudMutationError('CLEANUP_FAILED', message, error);
      }
      return true;
    },

    async revokeCredential(record) {
      // Without a project or an issued credential there is nothing to revoke, and no request goes
      // out.
      if (record.project_id === null || record.credential_id === null) return;
      const path = `${pathOf(record)}/git-credentials/${encodeURIComponent(record.credential_id)}`;
      const call = { method: 'DELETE', headers: { ...once(record), ...CONTRACT } };
      await requestSessionApi(record.api_base_url, path, call).catch((error: unknown) => {
        // A credential that is already gone counts as revoked, which lets an interrupted cleanup
        // repeat this step.
        if (statusOf(error) === 404) return;
        const message = 'Unable to revoke the initialization Git credential.';
        throw mapCloudMutationError('CLEANUP_FAILED', message, error);
      });
    },

    async verifyProjectAccess(record) {
      const call = post({ target: { kind: 'project_root', project_id: record.project_id } }, CONTRACT);
      const message = 'Unable to verify access to the existing Cloud Project remote.';
      const path = `${pathOf(record)}/repository-context`;
      const answer = await send(record, path, call, 'REMOTE_CONFIG_FAILED', message);
      // Project and target are compared separately: the right project with a narrower target still
      // fails.
      const isSame = fieldsOf(answer['project'])['id'] === record.project_id;
      if (isSame && isWholeProject(answer['target'], record)) return;
      throw createPublishError('IDENTITY_MISMATCH', 'Cloud returned a different Project repository context.');
    },
  });
}

/**
 * Accepts any value, as the target comes straight from an answer; both the kind and the id must
 * match the record.
 */
function isWholeProject(target: unknown, { project_id }: Pick<ProjectOperation, 'project_id'>): boolean {
  const { kind, project_id: id } = fieldsOf(target);
  return kind === 'project_root' && id === project_id;
}

/** Answers the address in its one form. Git would send the credential wherever it leads. */
export function validateCanonicalCloudGitRemoteUrl(
  remoteUrl: unknown,
  { project_id, api_base_url }: Pick<ProjectOperation, 'project_id' | 'api_base_url'>,
): string {
  // Only builds the error; the callers throw it.
  const refuse = (message: string) => createPublishError('CREDENTIAL_FAILED', message);
  // URL.parse gives null for bad input instead of throwing, so missing and malformed addresses end
  // in the same refusal.
  const url = URL.parse(usableText(remoteUrl) ?? '');
  if (!url) throw refuse('Cloud returned an invalid Git remote URL.');
  const isPlain = !url.username && !url.password && !url.search && !url.hash;
  // The path is compared whole: for project p1 only '/git/p1.git' passes, and neither a trailing
  // slash nor a deeper path does.
  if (!isPlain || url.pathname !== `/git/${project_id}.git`) {
    throw refuse('Cloud returned an unsafe Git remote URL.');
  }
  // Hands back the parsed form and not the given text, so an upper-case host comes out in lower
  // case and later comparisons see one spelling.
  if (isCloudRepository(url.href, api_base_url)) return url.href;
  throw refuse('Cloud returned a Git remote outside the trusted Cloud origin.');
}
