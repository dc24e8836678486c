/** The AWS regions in which this service can sign people in. */
export const AWS_REGIONS = ["us-east-1", "us-west-2", "eu-central-1", "eu-west-1", "ap-southeast-2", "cn-north-1"];
