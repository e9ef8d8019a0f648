/*
 * Checks what the lookups accept from an endpoint table and an environment, for development and
 * release versions. The cases pass plain objects for both, so neither the table of the build nor
 * the process environment takes part.
 */
import { expect, test } from 'vitest';
import {
  institutionName,
  orgKeyConfig,
  personalDispatchUrl,
  personalMcpServers,
  privacyPages,
  signInServers,
} from './build-endpoints.ts';

/**
 * The personal issuer is plain http, which is what removes 'personal' from the release cases
 * below.
 */
const servers = {
  ORU_DESKTOP_OIDC_CLIENT_ID: ' client ',
  ORU_DESKTOP_ORG_OIDC_ISSUER: 'https://org',
  ORU_DESKTOP_ORG_API_URL: 'https://org/api',
  ORU_DESKTOP_PERSONAL_OIDC_ISSUER: 'http://127.0.0.1:1',
  ORU_DESKTOP_PERSONAL_API_URL: 'https://personal/api',
};

// The columns are table, environment, version and expected ids. In the last case the empty client
// id in the table hides the one in the environment, and without a client id no server is usable.
test.each<[string, object, object, string, string[]]>([
  ['a development build', servers, {}, '0.1.0-dev.1', ['organization', 'personal']],
  ['a release build takes https only', servers, {}, '0.1.0', ['organization']],
  ['no version at all', servers, {}, 'unknown', ['organization', 'personal']],
  ['the environment fills what the table lacks', {}, servers, '1.0.0', ['organization']],
  ['an empty value in the table counts', { ORU_DESKTOP_OIDC_CLIENT_ID: '' }, servers, '1.0.0-dev.2', []],
])('the sign-in servers of %s', (_what, table, environment, version, ids) => {
  expect(signInServers(table, environment, version).map(({ id }) => id)).toEqual(ids);
});

test('signers of organisation keys come from the environment only while developing', () => {
  const environment = { ORU_DESKTOP_ORG_PUBLIC_KEYS: 'a,b' };
  expect(orgKeyConfig({}, environment, '1.0.0-dev.1')).toEqual({ publicKeys: 'a,b', clientId: null });
  expect(orgKeyConfig({}, environment, '1.0.0').publicKeys).toBe('');
  expect(orgKeyConfig({ ORU_DESKTOP_ORG_PUBLIC_KEYS: '' }, environment, '1.0.0-dev.1').publicKeys).toBe('');
});

test('an institution has none of the personal services', () => {
  const table = {
    ORU_DESKTOP_PERSONAL_DISPATCH_URL: ' https://dispatch/mcp ',
    ORU_PERSONAL_RAG_MCP_URL: 'https://rag/mcp',
    ORU_PERSONAL_VOICE_MCP_URL: 'https://voice?',
  };
  const offered = (name: string) => {
    const all = { ...table, ORU_DESKTOP_INSTITUTION: name };
    return [institutionName(all, {}), personalDispatchUrl(all, {}), personalMcpServers(all, {})];
  };
  // A blank name is trimmed to nothing and counts as no institution. The voice address is missing
  // because its question mark is not among the permitted characters.
  expect(offered(' ')).toEqual(['', 'https://dispatch/mcp', [{ name: 'rag', url: 'https://rag/mcp' }]]);
  expect(offered('K.U_1')).toEqual(['K.U_1', null, []]);
  // The marker for a bad name is not empty, so the personal services stay withheld.
  expect(offered('two words')).toEqual(['<invalid>', null, []]);
});

test('the privacy pages belong to the line of the build', () => {
  const table = { ORU_PRIVACY_URL_DEV_PERSONAL: 'https://dev', ORU_PRIVACY_URL_PROD_ORG: 'HTTPS://prod/a b' };
  expect(privacyPages(table, {}, '1.0.0-dev.1')).toEqual({ personal: 'https://dev', organization: null });
  // The release line does not fall back to the DEV address, and the space disqualifies the PROD
  // one; its upper-case scheme alone would pass.
  expect(privacyPages(table, {}, '1.0.0')).toEqual({ personal: null, organization: null });
});
