import { knownErrorCode } from '#shared/agents/models/connection-error.ts';
import { fieldsOf } from '#shared/fields.ts';
import { boundedCatalog, modelEntry, type ModelDriver } from './model-driver.ts';

/** Any server that speaks as most do. */
export const openaiCompatibleDriver: ModelDriver = {
  async list({ baseUrl, manualModelId }, read) {
    try {
      const { data } = fieldsOf(await read(`${baseUrl}/models`));
      return boundedCatalog(data, (entry) => modelEntry(fieldsOf(entry)['id']));
    } catch (error) {
      // Some offer no list: then the user names the model.
      if (manualModelId === null || knownErrorCode(error) !== 'ENDPOINT_NOT_FOUND') throw error;
      return { models: [], complete: false };
    }
  },
};
